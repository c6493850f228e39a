#include "drivers/smart_dac/smart_dac_alarms.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/time/waits.h"
#include "drivers/smart_dac/setup/input_modes.h"
#include "drivers/smart_dac/smart_dac_configuration.h"

namespace {

using Kind = SmartDacChannelKind;

constexpr int ResendPauseMilliseconds = 1000;

struct AlarmKeywords {
    const char* range;
    const char* alarm;
    QString channel;
};

/// Nothing for a channel that has no alarms.
std::optional<AlarmKeywords> KeywordsOf(const SmartDacChannel& channel)
{
    switch (channel.kind) {
    case Kind::AnalogInput:
        return AlarmKeywords{channel.moduleKind == SmartDacModuleKind::Current ? "SRangeAICurrent" : "SRangeAI",
                             "SAlarmIo", channel.name};
    case Kind::DigitalInput:
        return AlarmKeywords{"SRangeDI", "SAlarmIo", channel.name};
    case Kind::Math:
        return AlarmKeywords{"SRangeMath", "SAlarmMath", channel.name.mid(1)};
    case Kind::Communication:
        return AlarmKeywords{"SRangeCom", "SAlarmCom", channel.name.mid(1)};
    default:
        return std::nullopt;
    }
}

bool IsText(const QByteArray& field, const char* text)
{
    return field.trimmed().compare(text, Qt::CaseInsensitive) == 0;
}

constexpr int UnknownRange = -1;

/// Nothing for a channel that is switched off.
std::optional<int> DecimalsOf(const SmartDacChannel& channel, const QByteArrayList& range)
{
    const auto number = [&range](int field) {
        return range.size() > field ? std::optional(LeadingInt(range[field])) : std::nullopt;
    };
    if (channel.kind == Kind::Math || channel.kind == Kind::Communication)
        return IsText(range.value(2), "On") ? number(channel.kind == Kind::Math ? 5 : 3) : std::nullopt;

    const std::optional<SmartDacCalculation> calculation =
        FindSmartDacCalculation(range.value(4).trimmed(), Qt::CaseInsensitive);
    if (calculation == SmartDacCalculation::Scale || calculation == SmartDacCalculation::Sqrt)
        return number(channel.kind == Kind::DigitalInput ? 7 : 8);
    const auto modes = SmartDacModes(channel.moduleKind);
    const int mode = FindSmartDacEntry(modes, range.value(2));
    if (mode <= 0)
        return mode == 0 ? std::nullopt : std::optional(UnknownRange);
    // Those without a range of their own have it in common.
    const int index = modes[mode].hasRangeField ? FindSmartDacEntry(modes[mode].ranges, range.value(3)) : 0;
    return index < 0 ? UnknownRange : modes[mode].ranges[index].decimals;
}

void Refuse(DeviceUpdateInfo& level)
{
    level.status = DEV_STATUS_EXCEPTION;
    level.message = "Module not supported";
}

} // namespace

bool SmartDacAlarmLevels::Begin(const DriverCall& call)
{
    m_device = call.index;
    return true;
}

/// The fields of the answer's first line.
std::optional<QByteArrayList> SmartDacAlarmLevels::Ask(DeviceUpdateInfo& level, const QByteArray& query)
{
    const RecorderReply reply = AskRecorder(m_device, query);
    if (const std::optional<QByteArray> line = reply.Data(); line && !line->isEmpty())
        return line->split(',');
    if (!reply.IsList()) {
        NoteFailure(level, reply);
        return std::nullopt;
    }
    Refuse(level);
    return std::nullopt;
}

std::optional<int> SmartDacAlarmLevels::ReadLevel(const DriverCall&, DeviceUpdateInfo& level)
{
    const bool isChannel = level.deviceInput >= 0 && level.deviceInput < std::ssize(m_channels);
    const auto keywords = isChannel ? KeywordsOf(m_channels[level.deviceInput]) : std::nullopt;
    if (!keywords) {
        level.status = DEV_STATUS_UNCHANGED;
        return std::nullopt;
    }
    const auto range = Ask(level, FormatBytes("%s,%s?", keywords->range, keywords->channel));
    if (!range)
        return std::nullopt;
    const std::optional<int> decimals = DecimalsOf(m_channels[level.deviceInput], *range);
    if (!decimals || *decimals == UnknownRange) {
        level.status = DEV_STATUS_UNCHANGED;
        if (decimals)
            Refuse(level);
        return std::nullopt;
    }
    const auto alarm = Ask(level, FormatBytes("%s,%s,%d?", keywords->alarm, keywords->channel, level.level + 1));
    if (!alarm)
        return std::nullopt;
    level.deviceOn = IsText(alarm->value(3), "On");
    level.deviceTypeText = level.deviceOn ? FromCodePage(alarm->value(4).trimmed()).toUpper() : QString();
    level.deviceLimit =
        level.deviceOn ? static_cast<float>(LeadingDouble(alarm->value(5)) / PowerOfTenInt(*decimals)) : 0;
    return decimals;
}

RecorderReply SmartDacAlarmLevels::SendLevel(const DriverCall&, const DeviceUpdateInfo& level, int rawLimit)
{
    const AlarmKeywords keywords = KeywordsOf(m_channels[level.deviceInput]).value();
    const QByteArray command = level.on
                                   ? FormatBytes("%s,%s,%d,ON,%s,%d,", keywords.alarm, keywords.channel,
                                                 level.level + 1, level.typeText, rawLimit)
                                   : FormatBytes("%s,%s,%02d,OFF", keywords.alarm, keywords.channel, level.level + 1);
    const RecorderReply reply = AskRecorder(m_device, command);
    if (!reply.IsRefused())
        return reply;
    SleepMilliseconds(ResendPauseMilliseconds);
    return AskRecorder(m_device, command);
}

QString SmartDacAlarmLevels::RefusalText(const RecorderReply& reply)
{
    const QString error = FromCodePage(reply.FirstLine());
    const QString explanation = ExplainSmartDacError(m_device, error);
    return explanation == error ? error : error + ' ' + explanation;
}
