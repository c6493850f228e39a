#include "engine/project/recording/autofiles/series_order.h"

#include "common/files/path_substitutions.h"
#include "common/time/clock.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/relocation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "platform/file_system.h"

#include <QHash>

#include <algorithm>
#include <map>

namespace {

struct Link {
    const AFInfo* file = nullptr;
    std::int64_t modified = 0; ///< in UTC, which knows no summer time
};

/// By number. Names with a date can share one; the youngest stands for it.
std::vector<Link> ChainOf(const std::vector<AFInfo>& list)
{
    std::map<int, Link> byNumber;
    for (const AFInfo& file : list) {
        if (file.scanCount == 0)
            continue;
        Link& link = byNumber[AutoFileNumberFromName(file.name)];
        if (!link.file || file.lastTime > link.file->lastTime)
            link.file = &file;
    }
    std::vector<Link> chain;
    for (const auto& [number, link] : byNumber)
        chain.push_back({link.file, ModifiedTime(link.file->path)});
    return chain;
}

/// What speaks for the recording having ended with a file rather than gone on into the next, the weightiest first.
struct Break {
    bool scansAndFilesGoBack = false;
    bool scansGoBack = false; ///< alone, this may be the end of summer time
    bool isPast = false;      ///< else the clock has been set back since
    double weight = 0;

    auto operator<=>(const Break&) const = default;
};

Break BreakBetween(const Link& link, const Link& next)
{
    const TimeValue end = link.file->lastTime;
    const double pause = next.file->firstTime - end;
    return {.scansAndFilesGoBack = pause < 0 && next.modified <= link.modified,
            .scansGoBack = pause < 0,
            .isPast = end <= GetLocalTimeSeconds(),
            .weight = pause < 0 ? end : pause};
}

/// The run of numbers that leads up to the last file.
void PlaceNumbersBeforeLast(std::vector<AFInfo>& files)
{
    for (auto placed = files.rbegin(); placed + 1 != files.rend(); ++placed) {
        const int number = AutoFileNumberFromName(placed->name) - 1;
        const auto before = std::find_if(placed + 1, files.rend(), [number](const AFInfo& file) {
            return AutoFileNumberFromName(file.name) == number;
        });
        if (before == files.rend())
            return;
        std::rotate(placed + 1, before, before + 1);
    }
}

/// What the project knows of the order of its files.
class RecordedOrder {
public:
    explicit RecordedOrder(const QStringList& names)
    {
        for (const QString& name : names)
            m_places.insert(name.toUpper(), m_places.size());
    }

    bool Knows(const AFInfo& file) const { return m_places.contains(file.name.toUpper()); }
    qsizetype PlaceOf(const AFInfo& file) const { return m_places.value(file.name.toUpper()); }

    /// Of the files that hold scans; null unless all of them are known.
    const AFInfo* LastOf(const std::vector<AFInfo>& list) const
    {
        const AFInfo* last = nullptr;
        for (const AFInfo& file : list) {
            if (file.scanCount == 0)
                continue;
            if (!Knows(file))
                return nullptr;
            if (!last || PlaceOf(file) > PlaceOf(*last))
                last = &file;
        }
        return last;
    }

    /// Those that are not known keep their places between the others.
    void Sort(std::vector<AFInfo>& files) const
    {
        std::multimap<qsizetype, AFInfo> known;
        for (const AFInfo& file : files) {
            if (Knows(file))
                known.emplace(PlaceOf(file), file);
        }
        auto next = known.begin();
        for (AFInfo& file : files) {
            if (Knows(file))
                file = (next++)->second;
        }
    }

private:
    QHash<QString, qsizetype> m_places;
};

} // namespace

std::int64_t ModifiedTime(const QString& path)
{
    const auto status = platform::GetFileStatus(ApplyPathSubstitutions(path));
    return status ? status->modifiedUtcMilliseconds : 0;
}

bool IsFileAt(const AFInfo& file, const QString& path)
{
    return QStringView(path).left(path.lastIndexOf(u'.')).endsWith(file.name, Qt::CaseInsensitive) &&
           IsSamePath(file.path, path);
}

std::vector<AFInfo> ListSeries(const CProject& project)
{
    std::vector<AFInfo> list = CopyAutoFileList(project);
    std::ranges::move(ListFilesAtHome(project), std::back_inserter(list));
    return list;
}

bool NoteRecordedFile(CProject& project, const QString& name)
{
    if (name.isEmpty())
        return false;
    const std::scoped_lock lock(AutoFileListLock());
    QStringList& order = project.autoFiles.recordedOrder;
    if (!order.isEmpty() && order.last() == name)
        return false;
    order.removeAll(name);
    order += name;
    return true;
}

void NoteFileBeginning(CProject& project, TimeValue time)
{
    const DataReduction& reduction = project.settings.reduction;
    const std::scoped_lock lock(AutoFileListLock());
    if (reduction.type == ReductionType::Off || reduction.alwaysSaveFirstScan)
        project.autoFiles.fileBeginnings.remove(project.autoFiles.onlineName);
    else
        project.autoFiles.fileBeginnings[project.autoFiles.onlineName] = time;
}

bool CompleteRecordedOrder(CProject& project, std::vector<AFInfo> list, const AFInfo& last)
{
    std::erase_if(list, [](const AFInfo& file) { return file.scanCount == 0; });
    const std::scoped_lock lock(AutoFileListLock());
    QStringList& order = project.autoFiles.recordedOrder;
    const RecordedOrder known(order);
    if (std::ranges::all_of(list, [&known](const AFInfo& file) { return known.Knows(file); }))
        return false;
    SortByAge(list, order, last.path, true);
    order.clear();
    for (const AFInfo& file : list) {
        if (file.name != last.name)
            order += file.name;
    }
    order += last.name;
    return true;
}

std::optional<AFInfo> FindLastWritten(const CProject& project, const std::vector<AFInfo>& list)
{
    std::unique_lock lock(AutoFileListLock());
    const RecordedOrder order(project.autoFiles.recordedOrder);
    lock.unlock();
    if (const AFInfo* last = order.LastOf(list))
        return *last;
    const int endNumber = project.settings.autoFile.endNumber;
    const std::vector<Link> chain = ChainOf(list);
    if (chain.empty())
        return std::nullopt;
    const bool hasWrapped = HighestAutoFileNumber(list) >= endNumber;
    std::size_t last = chain.size() - 1;
    Break best = BreakBetween(chain.back(), chain.front());
    for (std::size_t index = 0; index + 1 < chain.size(); ++index) {
        // Otherwise only a series that was begun anew ends before its highest number.
        const Break here = BreakBetween(chain[index], chain[index + 1]);
        if (here > best && (hasWrapped || (here.scansAndFilesGoBack && here.isPast))) {
            best = here;
            last = index;
        }
    }
    return *chain[last].file;
}

void SortByAge(std::vector<AFInfo>& files, const QStringList& recordedOrder, const QString& newest, bool numbered)
{
    // What has a later date was recorded before the clock was put right. By an hour, summer time has ended.
    const TimeValue latest = GetLocalTimeSeconds() + 2.0 * SecondsPerHour;
    std::ranges::stable_sort(files, {},
                             [&](const AFInfo& file) { return std::pair(file.lastTime <= latest, file.lastTime); });
    std::ranges::stable_partition(files, [&](const AFInfo& file) { return !IsFileAt(file, newest); });
    if (numbered && !files.empty() && IsSamePath(files.back().path, newest))
        PlaceNumbersBeforeLast(files);
    RecordedOrder(recordedOrder).Sort(files);
}

int HighestAutoFileNumber(const std::vector<AFInfo>& list)
{
    int highest = 0;
    for (const AFInfo& file : list)
        highest = std::max(highest, AutoFileNumberFromName(file.name));
    return highest;
}
