#include "drivers/kit/channel_names.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/strings/string_lists.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/texts.h"

namespace {

constexpr int MostNames = 100000;

void AppendElementNames(QStringList& names, const ChannelName& array)
{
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

} // namespace

QStringList ExpandChannelNames(const std::vector<ChannelName>& channels)
{
    QStringList names;
    for (const ChannelName& channel : channels) {
        if (channel.outerSize == 0)
            names += channel.name;
        else
            AppendElementNames(names, channel);
    }
    return names;
}

QString MakeUniqueChannelName(const QString& name, const QStringList& inUse)
{
    QString unique = name.left(MaxChannelTextLength);
    for (qsizetype number = inUse.size() + 1; unique.isEmpty() || inUse.contains(unique); ++number) {
        const QString digits = QString::number(number);
        unique = name.left(MaxChannelTextLength - digits.size()) + digits;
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
