#include "engine/project/daf/daf_transfer.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/dataops/copying/range_copy.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"

#include <QHash>
#include <algorithm>

namespace {

constexpr int NoSource = 0;

int UniqueIdOf(const Channel* channel)
{
    return channel->settings.uniqueId;
}

/// By position in `target`.
std::vector<int> SourceNumbers(const CProject& source, const CProject& target)
{
    QHash<int, int> numberOfId;
    for (const Channel& channel : source.channels)
        numberOfId.insert(UniqueIdOf(&channel), channel.number);
    std::vector<int> numbers;
    for (const Channel& channel : target.channels)
        numbers.push_back(numberOfId.value(UniqueIdOf(&channel), NoSource));
    return numbers;
}

bool HasSameBlocks(const CProject& a, const CProject& b)
{
    return a.layout.blockLength == b.layout.blockLength &&
           std::ranges::equal(a.layout.order, b.layout.order, {}, UniqueIdOf, UniqueIdOf);
}

void MoveTolerances(DAFZoneInfo& zone, const std::vector<int>& sourceNumbers)
{
    std::vector<DAFChannelInfo> moved;
    for (const int number : sourceNumbers) {
        const bool known = number != NoSource && number <= std::ssize(zone.channels);
        moved.push_back(known ? zone.channels[number - 1] : DAFChannelInfo());
    }
    zone.channels = std::move(moved);
}

bool TransferCurves(const CProject& source, const CProject& target, const QString& from, const QString& to)
{
    const bool sameBlocks = HasSameBlocks(source, target);
    return std::ranges::all_of(std::array{".ref", ".ref2"}, [&](const char* extension) {
        const RangeCopy curve{.sourceFile = ReplaceFileExtension(from, extension),
                              .targetFile = ReplaceFileExtension(to, extension),
                              .sourceChannels = sameBlocks ? std::vector<int>() : SourceNumbers(source, target),
                              .flags = {CopyFlag::NoCancel, CopyFlag::Quiet}};
        return (sameBlocks && from == to) || GetFileSize64(curve.sourceFile) <= 0 ||
               CopyDataRange(source, target, curve) == CopyResult::Copied;
    });
}

/// `owner` is the project after which the new files are named.
bool Transfer(const CProject& source, CProject& target, const CProject& owner)
{
    const std::vector<int> sourceNumbers = SourceNumbers(source, target);
    for (DAFInfo& entry : target.settings.dynamicAlarmFiles) {
        const QString from = MakeDAFFileName(source, entry.name);
        const QString to = MakeDAFFileName(owner, entry.name);
        DAFInfo moved = entry;
        if (!IsValidDAFName(entry.name) || !ReadDAFFile(from, moved))
            continue;
        for (DAFZoneInfo& zone : moved.zones)
            MoveTolerances(zone, sourceNumbers);
        if (!TransferCurves(source, target, from, to) || !WriteDAFFile(to, moved, target.channels.Count()))
            return false;
        entry = std::move(moved);
    }
    return true;
}

} // namespace

bool CopyDAFs(const CProject& source, CProject& copy)
{
    return Transfer(source, copy, copy);
}

bool AdaptDAFs(const CProject& project, CProject& configuration)
{
    const auto idOf = [](const Channel& channel) { return UniqueIdOf(&channel); };
    const bool unchanged = std::ranges::equal(project.channels, configuration.channels, {}, idOf, idOf) &&
                           HasSameBlocks(project, configuration);
    return unchanged || project.IsRemoteView() || Transfer(project, configuration, project);
}
