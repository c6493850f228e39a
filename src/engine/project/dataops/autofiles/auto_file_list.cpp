#include "engine/project/dataops/autofiles/auto_file_list.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/numbers/number_scanner.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/format/data_file_index.h"

#include <algorithm>

namespace {

constexpr int CounterDigits = 5;

int LatestEntry(const std::vector<AFInfo>& list)
{
    int latest = -1;
    for (int index = 0; index < std::ssize(list); ++index) {
        if (list[index].scanCount != 0 && (latest < 0 || list[index].lastTime > list[latest].lastTime))
            latest = index;
    }
    return std::max(latest, 0);
}

bool IsOfEarlierSeries(AutoFilePeriod period, const TimeFields& written, const TimeFields& now)
{
    const bool otherYear = written.year != now.year;
    const bool otherMonth = otherYear || written.month != now.month;
    switch (period) {
    case AutoFilePeriod::Hourly:
        return otherMonth || written.day != now.day;
    case AutoFilePeriod::Daily:
    case AutoFilePeriod::Weekly:
        return otherMonth;
    case AutoFilePeriod::Monthly:
        return otherYear;
    }
    return true;
}

} // namespace

void CheckAutoFiles(CProject& project)
{
    const QString name = project.autoFiles.onlineName;
    const std::scoped_lock lock(AutoFileListLock());
    std::vector<AFInfo>& list = project.autoFiles.list;
    if (name.isEmpty() || std::ranges::find(list, name, &AFInfo::name) != list.end())
        return;
    const TimeValue now = GetLocalTimeSeconds();
    list.push_back(
        {.name = name, .path = project.files.onlineDataFile, .fileTime = now, .firstTime = now, .lastTime = now});
    project.autoFiles.listUpdateTime = now;
}

void UpdateAutoFileRange(CProject& project)
{
    const std::scoped_lock dataLock(DataFileLock());
    const std::scoped_lock listLock(AutoFileListLock());
    AutoFileState& files = project.autoFiles;
    files.currentEntry = LatestEntry(files.list);
    if (files.list.empty()) {
        project.run.condition.Set(ProjectState::NoRecordedData);
        return;
    }

    // A file without readable times says nothing about the range.
    const auto first = std::ranges::find_if(files.list, &AFInfo::IsUsable);
    const auto last = std::find_if(files.list.rbegin(), files.list.rend(), std::mem_fn(&AFInfo::IsUsable));
    project.recorded.totalRange = first != files.list.end() ? TimeRange{first->firstTime, last->lastTime} : TimeRange{};
    if (IsServiceMode())
        project.recorded.referenceTime = files.list[files.currentEntry].firstTime;
}

int FindAutoFile(const CProject& project, const QString& name)
{
    const std::scoped_lock lock(AutoFileListLock());
    const std::vector<AFInfo>& list = project.autoFiles.list;
    const auto found = std::ranges::find_if(
        list, [&name](const AFInfo& entry) { return entry.name.compare(name, Qt::CaseInsensitive) == 0; });
    return found != list.end() ? static_cast<int>(found - list.begin()) : -1;
}

QString GetAutoFileName(const CProject& project, const QString& name)
{
    const std::scoped_lock lock(AutoFileListLock());
    const int index = FindAutoFile(project, name);
    return index >= 0 ? project.autoFiles.list[index].path : MakeSubDataFileName(project.files.path, name);
}

int AutoFileNumberFromName(const QString& name)
{
    const QString end = name.right(CounterDigits);
    const auto digit = std::ranges::find_if(end, [](QChar character) { return character.isDigit(); });
    return LeadingInt(QStringView(digit, end.end()));
}

bool DeletesOlderFiles(const CProject& project)
{
    const AutoFileSettings& series = project.settings.autoFile;
    const ElectronicRecords& records = project.settings.electronicRecords;
    const std::scoped_lock lock(AutoFileListLock());
    const bool deletesSurplus = series.filesToKeep > 0 && std::ssize(project.autoFiles.list) > series.filesToKeep;
    return series.IsOn() && (deletesSurplus || (records.enabled && records.deleteAutoFile));
}

bool TestAFRemove(const CProject& project)
{
    const AutoFileSettings& settings = project.settings.autoFile;
    if (settings.mode != AutoFileMode::Standard)
        return settings.mode == AutoFileMode::Extended;
    // The clock of a file server may be wrong, and with it the file's own time.
    const QString file = project.files.onlineDataFile;
    const TimeValue written = std::max(GetFileTimeValue(file), AwaitDataFileTimes(project, file).range.last);
    const TimeValue now = GetLocalTimeSeconds();
    // The clock may have been set back, and a week may begin in one month and end in the next.
    if (written == 0 || written > now ||
        (settings.standardPeriod == AutoFilePeriod::Weekly &&
         MakeAutoFilePeriodName(project, written) == MakeAutoFilePeriodName(project, now)))
        return false;
    return IsOfEarlierSeries(settings.standardPeriod, SplitTimeValue(written), SplitTimeValue(now));
}

void DeleteDataIndexFiles(const QString& dataFile)
{
    for (const QString& file : ListFollowUpFiles(dataFile)) {
        if (HasExtension(file, {"idx"}))
            RemoveFile(file);
    }
}

void SetAutomationFlags(CProject& project, Flags<ControlOption> options)
{
    project.edit.controlOptions = options;
    if (options.Has(ControlOption::NamesAutoFiles))
        project.settings.autoFile.mode = AutoFileMode::BatchManager;
}

int CompareAFInfoByFirstTime(const AFInfo& first, const AFInfo& second)
{
    return first.firstTime < second.firstTime ? -1 : first.firstTime > second.firstTime ? 1 : 0;
}

std::vector<AFInfo> CopyAutoFileList(const CProject& project)
{
    const std::scoped_lock lock(AutoFileListLock());
    return project.autoFiles.list;
}
