#include "engine/project/dataops/deleting/record_deletion.h"

#include "common/connector.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/block_reader.h"

#include <algorithm>
#include <cmath>

namespace {

bool IsZeroMeasurementFile(const CProject& project, const QString& file)
{
    return IsSamePath(file, GetDerivedFileName(project));
}

/// The selected one stays selected; if it goes, the first takes its place.
void DropZeroRecords(ZeroMeasurementSettings& zero, std::int64_t first, std::int64_t last)
{
    const std::int64_t end = std::min<std::int64_t>(last + 1, std::ssize(zero.records));
    if (first >= end)
        return;
    zero.records.erase(zero.records.begin() + first, zero.records.begin() + end);
    if (zero.selected >= end)
        zero.selected -= static_cast<int>(end - first);
    else if (zero.selected >= first)
        zero.selected = zero.records.empty() ? -1 : 0;
}

/// After the clock was set back, the first and the last time need not enclose the others.
bool LiesWithin(const CProject& project, const QString& file, TimeRange range)
{
    BlockReader reader;
    reader.Open(GetBlockFormat(project, file), file);
    const BlockSpans spans = FindAllSpans(reader, range.first, std::nextafter(range.last, HUGE_VAL));
    return spans.size() == 1 && spans[0].first == 0 && spans[0].end == reader.Count();
}

void TellViews(CProject& project)
{
    Connected<ProjectViews>().UpdateAllViews(project, ProjectViewHint::RecordedDataChanged);
}

} // namespace

bool DeleteRecords(CProject& project, const QString& file, std::int64_t first, std::int64_t last)
{
    if (!DeleteDataBlocks(project, file, first, last, DeleteFlag::NoFollowUp))
        return false;
    if (IsZeroMeasurementFile(project, file)) {
        DropZeroRecords(project.settings.zeroMeasurement, first, last);
        ReadZeroMeasurement(project);
        SaveConfiguration(project);
    }
    TellViews(project);
    return true;
}

bool DeleteAllRecords(CProject& project, const QString& file)
{
    const DataFileTimes times = GetDataFileTimes(project, file);
    if (IsZeroMeasurementFile(project, file)) {
        // As blocks first, so that the audit trail gets its copy and its record.
        if (times.blockCount > 0 && !DeleteDataBlocks(project, file, 0, times.blockCount - 1, DeleteFlag::NoFollowUp))
            return false;
        if (!RemoveZeroMeasurement(project))
            return false;
        SaveConfiguration(project);
        TellViews(project);
        return true;
    }
    // Deleting by time knows only the file that the project reads.
    return IsSamePath(file, project.files.dataFile) && LiesWithin(project, file, times.range)
               ? DeleteDataRange(project, times.range)
               : DeleteDataBlocks(project, file, 0, times.blockCount - 1);
}
