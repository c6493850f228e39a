#include "features/automation/tron_call.h"

#include "common/connector.h"
#include "common/strings/string_lists.h"
#include "engine/hooks/batch_session.h"
#include "engine/project/model/project.h"
#include "features/batch/database/batch_db_manager.h"

namespace {

constexpr int BatchManagerKind = 1;

bool GetProjectBatchUnit(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    if (!project || call.Int("kind") != BatchManagerKind)
        return false;
    call.SetInt("unit", project->batch.unitIndex);
    return true;
}

bool GetProjectBatchUnitName(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    if (!project || call.Int("kind") != BatchManagerKind ||
        !Connected<BatchSession>().HasUnit(project->batch.unitIndex))
        return false;
    call.SetText("name", Connected<BatchSession>().UnitName(project->batch.unitIndex));
    return true;
}

void SetFound(TronCall& call, const BatchFileInfo& record, int count)
{
    call.SetText("path", record.path, "pathSize");
    call.SetBytes("guid", GuidBytes(record.guid), "guidSize");
    call.SetInt("found", count);
}

bool FindBatches(TronCall& call)
{
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(call.Text("database"));
    int count = 0;
    for (const QString& name : SplitString(call.Text("names"), '\n')) {
        const std::optional<BatchFileInfo> record = database ? database->FindBatchByName(name) : std::nullopt;
        if (!record)
            break;
        SetFound(call, *record, ++count);
    }
    return true;
}

bool FindBatchByPattern(TronCall& call)
{
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(call.Text("database"));
    const auto records = database ? database->FindBatches(call.Text("pattern")) : std::vector<BatchFileInfo>();
    if (!records.empty()) {
        call.SetText("name", records.front().name, "nameSize");
        SetFound(call, records.front(), 1);
    }
    return true;
}

bool AddBatchDirectory(TronCall& call)
{
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(call.Text("database"));
    return database && database->AddDirectory(call.Text("directory"), call.Text("text"));
}

constexpr TronMethod Methods[] = {
    {"GetProjectBatchUnit", "project:s kind:i", "unit:i", GetProjectBatchUnit},
    {"GetProjectBatchUnitName", "project:s kind:i size:i", "name:s", GetProjectBatchUnitName},
    {"FindBatches", "database:s names:s pathSize:i guidSize:i", "path:s guid:ay status:i found:i", FindBatches},
    {"FindBatchByPattern", "database:s pattern:s nameSize:i pathSize:i guidSize:i",
     "name:s path:s guid:ay status:i found:i", FindBatchByPattern},
    {"AddBatchDirectory", "database:s directory:s text:s ignored:s", "", AddBatchDirectory},
};

} // namespace

TronMethods TronBatchMethods()
{
    return Methods;
}
