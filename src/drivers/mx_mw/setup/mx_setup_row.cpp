#include "drivers/mx_mw/setup/mx_setup_row.h"

#include "common/numbers/numeric.h"
#include "engine/devices/table/device_types.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int MX100AlarmLevels = 2;
constexpr int FirstRelayKind = static_cast<int>(MXChannelKind::AlarmRelay);
constexpr int ProgramRelayKind = static_cast<int>(MXChannelKind::ProgramRelay) - FirstRelayKind;

int ToNumber(double value, int decimals)
{
    return TruncateToInt(std::round(value * PowerOfTenInt(decimals)));
}

double FromNumber(double number, int decimals)
{
    return number / PowerOfTenInt(decimals);
}

MXModeAndRange ModeOf(const MXSetupChannelInfo& channel)
{
    const bool isKnown = channel.active && channel.foreignLine.isEmpty();
    return isKnown ? MXDecodeRange(channel.range, channel.kind) : MXModeAndRange{};
}

int AlarmDecimals(const MXSetupRow& row)
{
    return row.isScaled ? row.scaleDecimals : row.Range().decimals;
}

void MakeInputRow(const MXSetupChannelInfo& channel, MXSetupRow& row)
{
    row.scaleDecimals = channel.scaleDecimals;
    row.isScaled = channel.isScaled;
    row.scaleLow = FromNumber(channel.scaleLow, channel.scaleDecimals);
    row.scaleHigh = FromNumber(channel.scaleHigh, channel.scaleDecimals);
    row.unit = channel.unit;
    row.delta = MXIsDifference(channel.kind);
    for (int level = 0; level < MXAlarmLevelCount; ++level) {
        const MXSetupAlarm& alarm = channel.alarms[level];
        row.alarms[level] = {alarm.type, FromNumber(alarm.value, AlarmDecimals(row)),
                             FromNumber(alarm.Hysteresis(), AlarmDecimals(row))};
    }
    row.alarmDelay = channel.alarmDelay;
    row.filter = channel.filter;
    row.burnout = channel.burnout;
    row.junctionType = channel.externalJunction ? 1 : 0;
    row.junctionVoltage = channel.junctionVoltage;
}

void MakeRelayRow(const MXSetupChannelInfo& channel, MXSetupRow& row)
{
    const int kind = static_cast<int>(channel.kind) - FirstRelayKind;
    if (kind < 0 || kind >= MXRelayKindCount)
        return;
    row.relayKind = kind;
    row.relayAction =
        kind == ProgramRelayKind ? channel.deEnergize : static_cast<int>(channel.hold) + 2 * channel.deEnergize;
}

void StoreSpan(const MXSetupRow& row, MXSetupChannelInfo& channel)
{
    const int decimals = row.Range().decimals;
    channel.spanLow = ToNumber(row.spanLow, decimals);
    channel.spanHigh = ToNumber(row.spanHigh, decimals);
    channel.reference = row.reference + 1;
}

void StoreInputRow(const MXSetupRow& row, DeviceType type, MXSetupChannelInfo& channel)
{
    channel.active = row.mode != MXMode::Skip;
    if (row.mode == MXMode::RemoteJunction)
        channel.kind = MXChannelKind::RemoteJunction;
    else
        channel.kind = row.delta ? MXChannelKind::Difference : MXChannelKind::Input;
    channel.range = MXRangeCode(row.module, row.mode, row.range);
    StoreSpan(row, channel);
    channel.scaleDecimals = row.scaleDecimals;
    channel.isScaled = row.isScaled;
    channel.scaleLow = ToNumber(row.scaleLow, row.scaleDecimals);
    channel.scaleHigh = ToNumber(row.scaleHigh, row.scaleDecimals);
    channel.unit = channel.active && row.isScaled ? row.unit : QString();
    const bool isMW100 = type == DeviceType::MW100;
    for (int level = 0; level < (isMW100 ? MXAlarmLevelCount : MX100AlarmLevels); ++level) {
        MXSetupAlarm& alarm = channel.alarms[level];
        alarm.type = row.alarms[level].type;
        alarm.value = MXToLevel(row.alarms[level].value, AlarmDecimals(row));
        alarm.release = TruncateToInt(static_cast<double>(alarm.value) -
                                      MXToLevel(row.alarms[level].hysteresis, AlarmDecimals(row)));
    }
    if (isMW100)
        channel.alarmDelay = row.alarmDelay;
    channel.filter = row.filter;
    channel.burnout = row.burnout;
    channel.externalJunction = row.junctionType != 0;
    channel.junctionVoltage = row.junctionVoltage;
}

void StoreRelayRow(const MXSetupRow& row, MXSetupChannelInfo& channel)
{
    if (row.relayKind == MXSetupRow::NoRelayKind)
        return;
    const auto kind = static_cast<MXChannelKind>(FirstRelayKind + row.relayKind);
    // A relay that was off is on once it has got a kind.
    if (std::exchange(channel.kind, kind) != kind)
        channel.active = true;
    if (kind == MXChannelKind::AlarmRelay) {
        channel.deEnergize = row.relayAction / 2 != 0;
        channel.hold = row.relayAction % 2 != 0;
    } else if (kind == MXChannelKind::ProgramRelay) {
        channel.deEnergize = row.relayAction != 0;
    }
}

void StoreAnalogOutputRow(const MXSetupRow& row, MXSetupChannelInfo& channel)
{
    channel.active = row.mode != MXMode::Skip;
    channel.range = MXRangeCode(row.module, row.mode, row.range);
    if (channel.active)
        channel.kind = row.mode == MXMode::Program ? MXChannelKind::ProgramOutput : MXChannelKind::TransmittingOutput;
    StoreSpan(row, channel);
    channel.powerOnChoice = row.powerOnChoice;
    channel.errorChoice = row.errorChoice;
    channel.preset = ToNumber(row.preset, row.Range().decimals);
}

} // namespace

int MXToLevel(double value, int decimals)
{
    // That of a `float`, as in 0.29 * 100.
    constexpr double RoundingError = 1e-7;
    const double number = value * PowerOfTenInt(decimals);
    const double nearest = std::round(number);
    const bool isWhole = std::abs(number - nearest) <= RoundingError * std::max(1.0, std::abs(number));
    return TruncateToInt(isWhole ? nearest : std::trunc(number));
}

int MXAlarmDecimals(const MXSetupChannelInfo& channel)
{
    const MXModeAndRange mode = ModeOf(channel);
    return channel.isScaled ? channel.scaleDecimals : MXRangeOf(mode.mode, mode.range).decimals;
}

MXSetupRow MXMakeSetupRow(const MXSetupChannelInfo& channel, MXModuleKind module)
{
    MXSetupRow row;
    row.module = module;
    if (row.IsRelay()) {
        MakeRelayRow(channel, row);
        return row;
    }
    const MXModeAndRange mode = ModeOf(channel);
    row.mode = mode.mode;
    row.range = mode.range;
    row.reference = std::max(channel.reference - 1, 0);
    const int decimals = row.Range().decimals;
    row.spanLow = FromNumber(channel.spanLow, decimals);
    row.spanHigh = FromNumber(channel.spanHigh, decimals);
    if (row.IsInput()) {
        MakeInputRow(channel, row);
    } else {
        row.powerOnChoice = channel.powerOnChoice;
        row.errorChoice = channel.errorChoice;
        row.preset = FromNumber(channel.preset, decimals);
    }
    return row;
}

void MXStoreSetupRow(const MXSetupRow& row, DeviceType type, MXSetupChannelInfo& channel)
{
    // Nobody has given it another range.
    if (!channel.foreignLine.isEmpty() && row.mode == MXMode::Skip)
        return;
    channel.foreignLine.clear();
    if (row.IsInput())
        StoreInputRow(row, type, channel);
    else if (row.IsRelay())
        StoreRelayRow(row, channel);
    else
        StoreAnalogOutputRow(row, channel);
}
