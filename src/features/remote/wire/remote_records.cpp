#include "features/remote/wire/remote_records.h"

#include "common/format.h"
#include "common/numbers/stored_number.h"
#include "common/strings/stored_text.h"
#include "engine/project/model/channels/channel.h"
#include "engine/project/model/channels/channel_list.h"
#include "features/remote/wire/payload_reader.h"
#include "features/remote/wire/remote_frame.h"

#include <algorithm>

namespace {

constexpr int PathSize = 300;
constexpr int ProjectInfoGap = 8;
constexpr int UnitNameSize = 100;

constexpr int AlarmInfoSize = 96;

constexpr int AlarmRecordSize = 1180;
constexpr int NameSize = 261;
constexpr int ChannelNameSize = 11;
constexpr int TextSize = 51;
constexpr int OptionsPadding = 2;
constexpr int AlarmNameSize = 20;
constexpr int BatchUnitSize = 101;
constexpr int InfoLinkSize = 263;
constexpr int MostDecimals = 20;

/// Before a text in UTF-8.
constexpr QByteArrayView Utf8Mark("\x81"
                                  "8");

/// Letters outside the code page would take seven bytes each, and a tag of eight such letters would be cut.
void PutName(ByteWriter& writer, const QString& text, int size)
{
    const QByteArray stored = ToStoredText(text);
    if (stored.size() < size || stored.size() == text.size())
        return writer.PutText(text, size);
    QString fitting = text;
    while (Utf8Mark.size() + fitting.toUtf8().size() >= size || fitting.back().isHighSurrogate())
        fitting.chop(1);
    const QByteArray bytes = Utf8Mark.toByteArray() + fitting.toUtf8();
    writer.PutBytes(bytes);
    writer.PutZeros(size - bytes.size());
}

QString GetName(ByteReader& reader, int size)
{
    const QByteArrayView bytes = BeforeZero(reader.GetBytes(size));
    return bytes.startsWith(Utf8Mark) ? QString::fromUtf8(bytes.sliced(Utf8Mark.size())) : FromStoredText(bytes);
}

template <class... Number>
void PutInts(ByteWriter& writer, Number... numbers)
{
    (writer.Put(static_cast<std::int32_t>(numbers)), ...);
}

template <class... Number>
void GetInts(ByteReader& reader, Number&... numbers)
{
    ((numbers = static_cast<Number>(reader.Get<std::int32_t>())), ...);
}

void PutAlarm(ByteWriter& writer, const AlarmMessageInfo& alarm)
{
    constexpr int Unused = 0;
    PutInts(writer, Unused, alarm.channelNumber, alarm.level, alarm.actionIndex, alarm.valueStatus, alarm.active,
            alarm.ackState, alarm.raiseCount, Unused, alarm.alarmId);
    for (const float value : {alarm.currentValue, alarm.peakValue, alarm.limit})
        writer.Put(value);
    PutInts(writer, alarm.decimals, alarm.type, alarm.formatFlags);
    PutName(writer, alarm.projectName, NameSize);
    PutName(writer, alarm.channelName, ChannelNameSize);
    PutName(writer, alarm.tag, TextSize);
    PutName(writer, alarm.comment, TextSize);
    writer.PutZeros(OptionsPadding);
    writer.Put(alarm.levelFlags.Raw());
    PutName(writer, alarm.alarmName, AlarmNameSize);
    PutGuid(writer, alarm.projectGuid);
    PutInts(writer, Unused); // the receiver's number of the connection
    writer.Put(alarm.raiseTime);
    writer.Put(alarm.lastTime);
    PutName(writer, alarm.message, TextSize);
    PutName(writer, alarm.batchUnit, BatchUnitSize);
    PutName(writer, alarm.batchName, NameSize);
    PutName(writer, alarm.infoLink, InfoLinkSize);
    writer.Put(alarm.alarmGroups);
}

AlarmMessageInfo GetAlarm(ByteReader& reader)
{
    AlarmMessageInfo alarm;
    int unused = 0;
    int status = 0;
    GetInts(reader, unused, alarm.channelNumber, alarm.level, alarm.actionIndex, status, alarm.active, alarm.ackState,
            alarm.raiseCount, unused, alarm.alarmId);
    alarm.valueStatus = StatusOf(static_cast<std::uint8_t>(status));
    for (float* value : {&alarm.currentValue, &alarm.peakValue, &alarm.limit})
        *value = reader.Get<float>();
    GetInts(reader, alarm.decimals, alarm.type, alarm.formatFlags);
    alarm.decimals = std::clamp(alarm.decimals, 0, MostDecimals);
    alarm.projectName = GetName(reader, NameSize);
    alarm.channelName = GetName(reader, ChannelNameSize);
    alarm.tag = GetName(reader, TextSize);
    alarm.comment = GetName(reader, TextSize);
    reader.Skip(OptionsPadding);
    alarm.levelFlags = Flags<AlarmLevelFlag>::FromRaw(reader.Get<std::uint32_t>());
    alarm.alarmName = GetName(reader, AlarmNameSize);
    alarm.projectGuid = GetGuid(reader);
    GetInts(reader, unused);
    alarm.raiseTime = reader.Get<double>();
    alarm.lastTime = reader.Get<double>();
    alarm.message = GetName(reader, TextSize);
    alarm.batchUnit = GetName(reader, BatchUnitSize);
    alarm.batchName = GetName(reader, NameSize);
    alarm.infoLink = GetName(reader, InfoLinkSize);
    alarm.alarmGroups = reader.Get<std::uint32_t>();
    return alarm;
}

bool IsSound(const AlarmMessageInfo& alarm)
{
    return alarm.level >= 0 && alarm.level < AlarmLevelCount && alarm.type >= ALARM_TYPE_H &&
           alarm.type <= ALARM_TYPE_DEVERR && alarm.ackState >= AckState::None &&
           alarm.ackState <= AckState::Acknowledged && IsPeerTime(alarm.raiseTime) && IsPeerTime(alarm.lastTime);
}

} // namespace

bool IsAnsweredWithText(ZServCommand command)
{
    constexpr ZServCommand Commands[] = {ZSERV_CMD_CONNECT,
                                         ZSERV_CMD_PREPARE_BATCH_CONFIG,
                                         ZSERV_CMD_GET_BATCH_UNIT_STATE,
                                         ZSERV_CMD_LIST_DIRECTORY,
                                         ZSERV_CMD_GET_DEVICES,
                                         ZSERV_CMD_GET_PROJECT_TEXTS,
                                         ZSERV_CMD_LOCK_PROJECT_EDIT,
                                         ZSERV_CMD_GET_PRINTERS,
                                         ZSERV_CMD_GET_DA_PROJECTS,
                                         ZSERV_CMD_GET_DEVICE_PROJECTS,
                                         ZSERV_CMD_GET_BATCH_UNIT_TIMES,
                                         ZSERV_CMD_GET_DOWNLOAD_LISTS};
    return std::ranges::count(Commands, command) > 0;
}

QByteArray EncodeProjectInfo(const ZServProjectInfo& info)
{
    ByteWriter writer;
    PutName(writer, info.projectPath, PathSize);
    PutInts(writer, info.channelCount);
    writer.Put(info.startTime);
    PutInts(writer, info.fileSize);
    PutGuid(writer, info.projectGuid);
    PutInts(writer, info.projectFlags, info.hideFlags);
    writer.PutZeros(ProjectInfoGap);
    PutName(writer, info.batchUnitName, UnitNameSize);
    PutInts(writer, info.batchUnit, info.documentKind, info.runFlags);
    writer.PutZeros(ZServProjectInfo::Size - writer.Size());
    return writer.Bytes();
}

ZServProjectInfo ReadProjectInfo(PayloadReader& payload)
{
    ByteReader reader(payload.Bytes(ZServProjectInfo::Size));
    ZServProjectInfo info{.projectPath = GetName(reader, PathSize)};
    GetInts(reader, info.channelCount);
    info.startTime = reader.Get<double>();
    GetInts(reader, info.fileSize);
    info.projectGuid = GetGuid(reader);
    GetInts(reader, info.projectFlags, info.hideFlags);
    reader.Skip(ProjectInfoGap);
    info.batchUnitName = GetName(reader, UnitNameSize);
    GetInts(reader, info.batchUnit, info.documentKind, info.runFlags);
    RequireOfPeer(IsPeerTime(info.startTime));
    return info;
}

QByteArray EncodeAlarmInfos(const std::vector<ZServAlarmInfo>& infos)
{
    ByteWriter writer;
    for (const ZServAlarmInfo& info : infos) {
        PutInts(writer, info.channel, info.activeLevels);
        for (const float limit : info.limits)
            writer.Put(limit);
        for (const std::int32_t status : info.limitStatus)
            writer.Put(status);
    }
    return writer.Bytes();
}

std::vector<ZServAlarmInfo> DecodeAlarmInfos(QByteArrayView bytes)
{
    std::vector<ZServAlarmInfo> infos(bytes.size() / AlarmInfoSize);
    ByteReader reader(bytes);
    for (ZServAlarmInfo& info : infos) {
        GetInts(reader, info.channel, info.activeLevels);
        for (float& limit : info.limits)
            limit = reader.Get<float>();
        for (std::int32_t& status : info.limitStatus)
            GetInts(reader, status);
    }
    return infos;
}

QByteArray EncodeAlarmList(const std::vector<AlarmMessageInfo>& alarms)
{
    ByteWriter writer;
    for (const AlarmMessageInfo& alarm : alarms)
        PutAlarm(writer, alarm);
    return writer.Bytes();
}

std::vector<AlarmMessageInfo> DecodeAlarmList(QByteArrayView bytes)
{
    std::vector<AlarmMessageInfo> alarms;
    for (ByteReader reader(bytes); reader.Remaining() >= AlarmRecordSize;) {
        if (AlarmMessageInfo alarm = GetAlarm(reader); IsSound(alarm))
            alarms.push_back(std::move(alarm));
    }
    return alarms;
}

QString FormatAlarmSettingChange(const Channel& channel, int level)
{
    const AlarmLevelSettings& settings = channel.settings.levels[level];
    const AlarmDelayInfo& delay = settings.extendedDelay;
    return Format("%d\t%d\t%d\t%s\t%s\t%s\t%d\n", channel.number, level, settings.enabled, settings.valueText,
                  settings.delayText, StoredNumber(settings.hysteresis), settings.flags.Raw()) +
           Format("%d,%d,%d,%d,%d,%d,%d,%d,0,0\n", delay.useEventControl, delay.eventChannelIndex + 1,
                  delay.delayAction, delay.delaySeconds, delay.eventKind, delay.retriggerOnEvent, delay.invertInput,
                  static_cast<int>(settings.type) + 1);
}

AlarmSettingChange ReadAlarmSettingChange(PayloadReader& reader)
{
    PayloadReader fields(reader.RawLine());
    AlarmSettingChange change{fields.Int('\t'), CheckedIndex(fields.Int('\t'), AlarmLevelCount)};
    AlarmLevelSettings& settings = change.settings;
    settings.enabled = fields.Int('\t') != 0;
    settings.valueText = fields.Line('\t');
    settings.delayText = fields.Line('\t');
    settings.hysteresis = static_cast<float>(fields.Double('\t'));
    settings.flags.Store(Flags<AlarmLevelFlag>::FromRaw(fields.Int('\t')));

    AlarmDelayInfo& delay = settings.extendedDelay;
    constexpr int LeastFields = 7;
    int eventChannel = 0;
    int type = 0;
    RequireOfPeer(ScanNumbers(reader.RawLine(), delay.useEventControl, eventChannel, delay.delayAction,
                              delay.delaySeconds, delay.eventKind, delay.retriggerOnEvent, delay.invertInput,
                              type) >= LeastFields);
    // Older servers leave it at 0.
    if (type != 0)
        change.type = static_cast<AlarmType>(CheckedIndex(type - 1, AlarmTypeCount));
    delay.eventChannelIndex = std::max(eventChannel, 1) - 1;
    CheckedIndex(static_cast<int>(delay.delayAction), static_cast<int>(AlarmDelayAction::Suspend) + 1);
    CheckedIndex(static_cast<int>(delay.eventKind), static_cast<int>(AlarmEventKind::High) + 1);
    return change;
}

void TakeAlarmSettingChange(const AlarmSettingChange& change, AlarmLevelSettings& level)
{
    const AlarmLevelSettings& sent = change.settings;
    level.enabled = sent.enabled;
    level.type = change.type.value_or(level.type);
    level.valueText = sent.valueText;
    level.delayText = sent.delayText;
    level.hysteresis = sent.hysteresis;
    level.flags = sent.flags;
    if (change.level < StandardLevelCount)
        level.extendedDelay = sent.extendedDelay;
}

bool TakeChannelTexts(PayloadReader reader, ChannelList& channels)
{
    constexpr int MostDecimals = 20;
    constexpr QByteArrayView Head("\x01UPDATE:");
    RequireOfPeer(reader.Bytes(Head.size()) == Head);
    int flags = 0;
    int count = 0;
    reader.Numbers(flags, count);
    if (count != channels.Count() || !(flags & 1))
        return false;
    for (Channel& channel : channels) {
        const QString unit = reader.Line().left(MaxUnitLength);
        const QString tag = reader.Line().left(MaxTagLength);
        const QString comment = reader.Line().left(MaxCommentLength);
        ChannelSettings& settings = channel.settings;
        settings.decimals = CheckedIndex(reader.Int(), MostDecimals);
        settings.unit = unit;
        settings.tag = tag;
        settings.comment = comment;
    }
    return true;
}
