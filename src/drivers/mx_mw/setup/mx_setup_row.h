#pragma once

// A channel of a setup in the units that users know, as the editor shows it. GUI thread.

#include "drivers/mx_mw/setup/mx_setup_data.h"

struct MXSetupRow {
    struct Alarm {
        int type = 0;
        double value = 0;
        double hysteresis = 0;
    };
    static constexpr int NoRelayKind = -1;

    MXModuleKind module = MXModuleKind::None;
    MXMode mode = MXMode::Skip;
    int range = 0;

    // Of a relay.
    int relayKind = NoRelayKind; ///< From 0 for `MXChannelKind::AlarmRelay`.
    int relayAction = 0;         ///< Bit 0 holds and bit 1 de-energizes; of a relay for the program bit 0 does.

    bool delta = false;
    int reference = 0; ///< From 0 for channel 1.
    double spanLow = 0;
    double spanHigh = 0;
    bool isScaled = false;
    int scaleDecimals = 0;
    double scaleLow = 0;
    double scaleHigh = 0;
    QString unit;
    std::array<Alarm, MXAlarmLevelCount> alarms;
    int alarmDelay = 0;
    int filter = 0;
    int burnout = 0;
    int junctionType = 0; ///< 1: external.
    int junctionVoltage = 0;
    int powerOnChoice = 0;
    int errorChoice = 0;
    double preset = 0;

    const MXRange& Range() const { return MXRangeOf(mode, range); }
    bool IsInput() const { return MXIsInputModule(module); }
    bool IsRelay() const { return module == MXModuleKind::DigitalOutputs; }
};

/// `value` in the unit's integers, cut as the unit cuts it: 0.29 at two decimals is 29, and 1.239 is 123.
int MXToLevel(double value, int decimals);

/// Decimals of the channel's alarm values: those of its scale, if it has one, or of its range.
int MXAlarmDecimals(const MXSetupChannelInfo& channel);

MXSetupRow MXMakeSetupRow(const MXSetupChannelInfo& channel, MXModuleKind module);
/// Tag, comment and relays are edited in the channel itself.
void MXStoreSetupRow(const MXSetupRow& row, DeviceType type, MXSetupChannelInfo& channel);
