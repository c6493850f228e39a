#include "drivers/kit/channel_names.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/strings/string_lists.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/texts.h"

namespace {

constexpr int MostNames = 100000;

void AppendNames(QStringList& names, const ChannelName& array)
{
    if (array.outerSize == 0) {
        names += array.name;
        return;
    }
    const auto hasRoom = [&] { return array.innerSize > 0 && names.size() < MostNames; };
    for (int outer = 0; outer < array.outerSize && hasRoom(); ++outer) {
        const QString stem = array.outerSize == 1 ? array.name : Format("%s_%d", array.name, outer);
        for (int inner = 0; inner < array.innerSize && hasRoom(); ++inner)
            names += Format("%s_%d", stem, inner);
    }
}

bool LeavesRoomForIndex(const ChannelName& channel)
{
    constexpr int SeparatorAndFirstDigit = 2;
    const int indexLength = DecimalExponent(channel.innerSize - 1.0) + SeparatorAndFirstDigit;
    return channel.outerSize == 0 || channel.name.size() + indexLength <= MaxChannelTextLength;
}

/// The number, or the next one that makes the name a new one.
QString AppendNumber(const QString& name, qsizetype number, const QStringList& inUse)
{
    while (true) {
        const QString digits = QString::number(number++);
        if (const QString numbered = name.left(MaxChannelTextLength - digits.size()) + digits;
            !inUse.contains(numbered))
            return numbered;
    }
}

} // namespace

QStringList ExpandChannelNames(const std::vector<ChannelName>& channels)
{
    QStringList names;
    for (const ChannelName& channel : channels)
        AppendNames(names, channel);
    return names;
}

std::vector<int> CountExpandedNames(const std::vector<ChannelName>& channels)
{
    QStringList names;
    std::vector<int> counts;
    for (const ChannelName& channel : channels) {
        const qsizetype before = names.size();
        AppendNames(names, channel);
        counts.push_back(static_cast<int>(names.size() - before));
    }
    return counts;
}

QString MakeUniqueChannelName(const QString& name, const QStringList& inUse)
{
    const QString kept = name.left(MaxChannelTextLength);
    return kept.isEmpty() || inUse.contains(kept) ? AppendNumber(kept, inUse.size() + 1, inUse) : kept;
}

QStringList MakeUniqueChannelNames(const QStringList& names)
{
    QStringList unique;
    for (const QString& name : names)
        unique += name.left(MaxChannelTextLength);
    for (qsizetype channel = 1; channel < unique.size(); ++channel) {
        if (unique.indexOf(unique[channel]) < channel)
            unique[channel] = AppendNumber(unique[channel], channel + 1, unique);
    }
    return unique;
}

QString FindChannelNameFault(const std::vector<ChannelName>& readChannels,
                             const std::vector<ChannelName>& writeChannels)
{
    QStringList names;
    for (const ChannelName& channel : readChannels) {
        const int line = static_cast<int>(names.size()) + 1;
        if (!AddUniqueString(names, channel.name))
            return Format(text::DuplicatedReadChannelName, line, channel.name);
        if (!LeavesRoomForIndex(channel))
            return Format(text::ArrayChannelNameTooLong, line, channel.name);
    }
    names.clear();
    for (const ChannelName& channel : writeChannels) {
        if (!AddUniqueString(names, channel.name))
            return Format(text::DuplicatedWriteChannelName, static_cast<int>(names.size()) + 1, channel.name);
    }
    return {};
}
