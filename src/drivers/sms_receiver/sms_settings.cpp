#include "drivers/sms_receiver/sms_settings.h"

#include "common/format.h"
#include "common/numbers/number_reader.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/channel_names.h"
#include "drivers/kit/local_lines.h"

#include <cmath>

namespace {

constexpr int LinesPerChannel = 6;

/// The network gives a number without the "+" and what users write to group its digits.
QString PlainNumber(const QString& senderId)
{
    QString digits = senderId.startsWith('+') ? senderId.sliced(1) : QString();
    digits.removeIf([](QChar each) { return QStringView(u" -/().").contains(each); });
    return digits.isEmpty() ? senderId : digits;
}

} // namespace

std::optional<float> SMSDRVChannelInfo::FindValue(const QString& sender, const QString& message) const
{
    if (!senderId.isEmpty() && !sender.contains(PlainNumber(senderId)) &&
        !message.contains(senderId, Qt::CaseInsensitive))
        return std::nullopt;
    qsizetype at = 0;
    for (int found = 0; !searchText.isEmpty() && found < count; ++found) {
        at = message.indexOf(searchText, at);
        if (at < 0)
            return std::nullopt;
        at += searchText.size();
    }
    const qsizetype before = message.left(at + start).toUtf8().size();
    const qsizetype size = message.mid(at + start, length).toUtf8().size();
    const auto number = static_cast<float>(ReadNumberWithin(message.toUtf8(), before, size).value_or(NAN));
    return std::isfinite(number) ? std::optional(number) : std::nullopt;
}

QStringList SMSDeviceSettings::ChannelNames() const
{
    QStringList names;
    for (const SMSDRVChannelInfo& channel : channels)
        names += channel.name;
    return MakeUniqueChannelNames(names);
}

void SMSDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%f,0,0,0", channels.size(), int{holdValues}, timeoutHours);
    for (const SMSDRVChannelInfo& channel : channels) {
        writer.Raw(FormatBytes("%d,%d,%d,%g,%g,%g,%g,%d,%d,0,0\n", channel.count, channel.start, channel.length,
                               channel.x1, channel.x2, channel.y1, channel.y2, channel.decimals,
                               channel.differenceMode));
        for (const QString& text : {channel.name, channel.senderId, channel.searchText, channel.unit})
            writer.Raw(ToStoredText(text) + '\n');
        writer.Raw("\n");
    }
}

void SMSDeviceSettings::Read(LocalLinesReader& reader)
{
    int channelCount = 0;
    reader.TakeNumbers(channelCount, holdValues, timeoutHours);
    for (int left = reader.LimitCount(channelCount, LinesPerChannel); left > 0; --left) {
        SMSDRVChannelInfo& channel = channels.emplace_back();
        reader.TakeNumbers(channel.count, channel.start, channel.length, channel.x1, channel.x2, channel.y1, channel.y2,
                           channel.decimals, channel.differenceMode);
        channel.start = std::max(channel.start, 0);
        channel.length = std::max(channel.length, 0);
        channel.decimals = std::clamp(channel.decimals, 0, SMSDRVChannelInfo::MaxDecimals);
        if (channel.differenceMode < SMSDifferenceMode::Off || channel.differenceMode > SMSDifferenceMode::PerDay)
            channel.differenceMode = SMSDifferenceMode::Off;
        for (QString* text : {&channel.name, &channel.senderId, &channel.searchText, &channel.unit})
            *text = reader.TakeText();
        reader.SkipLine();
    }
}
