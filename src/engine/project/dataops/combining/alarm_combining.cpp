#include "engine/project/dataops/combining/alarm_combining.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/log/log.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/dataops/output_file.h"

#include <algorithm>

namespace {

bool CutToRange(const QString& file, TimeRange range)
{
    AlarmHistory alarms;
    ReadAlarmFile(file, alarms, range.first, range.last, true);
    std::erase_if(alarms, [range](const AlarmHistoryListInfo& alarm) {
        return alarm.endTime == 0 && alarm.startTime < range.first;
    });
    if (alarms.empty())
        return true;
    const std::int64_t start = std::ranges::min_element(alarms, {}, &AlarmHistoryListInfo::lineOffset)->lineOffset;
    const std::int64_t end = std::ranges::max_element(alarms, {}, &AlarmHistoryListInfo::endOffset)->endOffset;
    OutputFile cut(file);
    cut.AddRange(OpenFileShared(file, OpenMode::Read), start, end - start);
    return cut.Commit();
}

} // namespace

std::optional<QString> CombineAlarms(const QString& projectPath, TimeRange range)
{
    WriteTrace("CombineAlarms");
    range = AsLogged(range);
    const QStringList files = ListAlarmFiles(projectPath, range.first, range.last);
    if (files.isEmpty())
        return QString();
    const QString joined = MakeTempFileNameWithExt("alm");
    if (std::ranges::all_of(files, [&joined](const QString& file) { return AppendWholeFile(joined, file); }) &&
        CutToRange(joined, range))
        return joined;
    RemoveFile(joined);
    return std::nullopt;
}
