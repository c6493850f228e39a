#include "drivers/w750/w750_alarms.h"

#include "common/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/w750/w750_transport.h"
#include "drivers/w750/w750_values.h"
#include "engine/devices/commands/device_update_info.h"
#include "engine/project/model/channels/alarm_level.h"

#include <QtEndian>

#include <map>

namespace {

constexpr int RecordSize = 28;
constexpr int TypeOffset = 2;
constexpr int LevelOffset = 3;
constexpr int ValuesOffset = 4;
constexpr int FloatSize = 4;
constexpr char MoreFollow = '\x80';
constexpr int MathChannelFlag = 0x8000;
constexpr int LargestChannel = 255;

constexpr int RecordsPerCommand = 5;
constexpr float SeveralRecordsFromVersion = 2.2F;
constexpr double AnswerTimeout = 30;
constexpr double SaveTimeout = 45;
constexpr int MostFailures = 4;

/// By the controller's codes.
constexpr std::array TypeTexts{"Off", "H", "L", "H+OFL", "L+UFL", "OFL", "UFL", "ERR"};

std::optional<int> ControllerType(const DeviceUpdateInfo& level)
{
    static const std::map<AlarmType, int> types{{ALARM_TYPE_H, 1},     {ALARM_TYPE_L, 2},   {ALARM_TYPE_H_OFL, 3},
                                                {ALARM_TYPE_L_UFL, 4}, {ALARM_TYPE_OFL, 5}, {ALARM_TYPE_UFL, 6},
                                                {ALARM_TYPE_ERR, 7}};
    if (!level.on)
        return 0;
    const auto found = types.find(static_cast<AlarmType>(level.alarmType));
    return found == types.end() ? std::nullopt : std::optional(found->second);
}

/// Math channels have numbers of their own.
int ChannelNumber(const DriverCall& call, int input)
{
    const QString name = call.device.channelNames.value(input);
    bool isMath = false;
    const int number = name.startsWith('A') ? name.mid(1).toInt(&isMath) : 0;
    return isMath ? MathChannelFlag | number : input + 1;
}

QByteArray MakeRecord(const DriverCall& call, const DeviceUpdateInfo& level, int type)
{
    QByteArray record(ValuesOffset, '\0');
    qToBigEndian(static_cast<quint16>(ChannelNumber(call, level.deviceInput)), record.data());
    record[TypeOffset] = static_cast<char>(type);
    record[LevelOffset] = static_cast<char>(level.level + 1);
    for (const float value : {level.limit, level.delay, level.hysteresis})
        record += EncodeW750Float(value);
    return record.append(RecordSize - record.size(), '\0');
}

/// What the controller held before. True when that is what was sent.
bool TakeEcho(QByteArrayView record, DeviceUpdateInfo& level)
{
    const auto type = static_cast<quint8>(record[1]);
    const auto value = [record](int number) {
        return DecodeW750Float(record.sliced(ValuesOffset + number * FloatSize));
    };
    level.deviceOn = type != 0;
    level.deviceTypeText = type < TypeTexts.size() ? TypeTexts[type] : QString::number(type);
    level.deviceLimit = value(0);
    level.deviceDelay = value(1);
    level.deviceHysteresis = value(2);
    return level.deviceOn == level.on && level.deviceTypeText == level.typeText && level.deviceLimit == level.limit &&
           level.deviceDelay == level.delay && level.deviceHysteresis == level.hysteresis;
}

struct PendingLevel {
    DeviceUpdateInfo* level;
    QByteArray record;
};

/// Those that can be sent count as failed until they are.
std::vector<PendingLevel> CollectLevels(const DriverCall& call)
{
    std::vector<PendingLevel> pending;
    for (DeviceUpdateInfo& level : *call.block.deviceUpdates) {
        // The controller takes no limit without its type, and watches no markers.
        level.status = DEV_STATUS_UNCHANGED;
        if (level.valueOnly || level.deviceInput < 0 || level.deviceInput > LargestChannel ||
            call.device.channelNames.value(level.deviceInput).startsWith('M'))
            continue;
        const std::optional<int> type = ControllerType(level);
        if (!type) {
            level.status = DEV_STATUS_EXCEPTION;
            level.message = LoadResourceText(text::AlarmTypeNotSupported);
            continue;
        }
        level.status = DEV_STATUS_ERROR;
        level.typeText = TypeTexts.at(*type);
        pending.push_back({&level, MakeRecord(call, level, *type)});
    }
    return pending;
}

/// Nothing when the controller did not confirm them.
std::optional<QByteArray> SendLevels(int index, const W750DeviceInfo& settings, std::span<const PendingLevel> levels)
{
    QByteArray command = W750BuildAccessCommand(QornCommand::AlarmParameters, settings);
    for (const PendingLevel& pending : levels) {
        const qsizetype start = command.size();
        command += pending.record;
        if (&pending != &levels.back())
            command[start + TypeOffset] = static_cast<char>(command[start + TypeOffset] | MoreFollow);
    }
    const int size = RecordSize * static_cast<int>(levels.size());
    const QornAnswer answer = W750RunCommand(index, settings, command, size / 2, AnswerTimeout);
    return answer.IsDone() && answer.bytes.size() >= size ? std::optional(answer.bytes) : std::nullopt;
}

} // namespace

DeviceStatus SendW750AlarmLevels(const DriverCall& call, W750DeviceInfo& settings)
{
    if (!call.block.deviceUpdates)
        return DEV_STATUS_CONTINUE;
    const std::vector<PendingLevel> pending = CollectLevels(call);
    if (pending.empty())
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    if (!opened)
        return DEV_STATUS_CONTINUE;
    W750DetectRegisterMap(call.index, settings);
    // Nothing else watches alarms, and its own program may use these registers.
    if (!settings.isQorn)
        return DEV_STATUS_EXCEPTION;

    std::span<const PendingLevel> left = pending;
    bool isChanged = false;
    for (int failures = 0; !left.empty() && failures < MostFailures;) {
        const std::size_t most = settings.qornVersion >= SeveralRecordsFromVersion ? RecordsPerCommand : 1;
        const auto group = left.first(std::min(most, left.size()));
        const std::optional<QByteArray> echo = SendLevels(call.index, settings, group);
        if (!echo) {
            ++failures;
            continue;
        }
        for (std::size_t i = 0; i < group.size(); ++i) {
            const bool isSame =
                TakeEcho(QByteArrayView(*echo).sliced(static_cast<qsizetype>(i) * RecordSize), *group[i].level);
            group[i].level->status = isSame ? DEV_STATUS_UNCHANGED : DEV_STATUS_CONTINUE;
            isChanged |= !isSame;
        }
        left = left.subspan(group.size());
    }
    if (!isChanged)
        return DEV_STATUS_CONTINUE;
    const QByteArray save = W750BuildAccessCommand(QornCommand::SaveSetup, settings);
    return W750RunCommand(call.index, settings, save, 1, SaveTimeout).IsDone() ? DEV_STATUS_CONTINUE
                                                                               : DEV_STATUS_EXCEPTION;
}
