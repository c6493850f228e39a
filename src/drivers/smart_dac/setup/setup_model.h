#pragma once

// The part of a recorder's setup that can be edited: inputs, outputs, alarms, tags, math channels and constants. Its
// numbers are those of the setup's lines. GUI thread.

#include "drivers/smart_dac/setup/input_modes.h"
#include "engine/devices/table/device_id.h"

#include <QByteArray>

#include <array>
#include <vector>

inline constexpr int SmartDacAlarmLevelCount = 4;

enum class SmartDacAlarmKind : int {
    Off,
    H,
    L,
    DH,
    DL,
    RH,
    RL,
    TH,
    TL
};

const char* SmartDacAlarmKindName(SmartDacAlarmKind kind);
/// Those of math channels and of channels with a logarithmic scale, or else all.
std::span<const SmartDacAlarmKind> SmartDacAlarmKindTable(bool isShort);

struct SmartDacAlarmInfo {
    SmartDacAlarmKind kind = SmartDacAlarmKind::Off;
    double value = 0;
    double hysteresis = 0;
    bool detection = false;
    QString relay; ///< "DO0201", "SW0001" or "Off".
};
using SmartDacAlarms = std::array<SmartDacAlarmInfo, SmartDacAlarmLevelCount>;

struct SmartDacSetupChannelInfo {
    static constexpr int NoBurnout = -1;

    SmartDacDirection direction = SmartDacDirection::Input;
    int number = 1; ///< Unit, slot and channel: 103.
    /// A mode, range or calculation that the program does not know. Its line is kept as it is.
    bool isForeign = false;
    int mode = 0;  ///< In `SmartDacModes`.
    int range = 0; ///< In the mode's ranges.
    SmartDacCalculation calculation = SmartDacCalculation::Off;
    int decimals = 1;
    double spanMin = -2;
    double spanMax = 2;
    double scaleMin = -1;
    double scaleMax = 1;
    QString unit;
    int referenceChannel = 1; ///< Of a difference, or the source of an analog output.
    QString source;           ///< "Input", "Math" or "Com": where an analog output takes its value from.
    double bias = 0;
    double preset = 0; ///< Of an analog output, in milliamperes.
    bool filter = false;
    bool relayAnd = false;    ///< A relay falls in with all of its alarms, not with any.
    bool relayNormal = false; ///< "Normal" instead of "Reset".

    // Below a limit the value counts as that limit or as zero.
    bool lowCut = false;
    int lowCutValue = 0;
    bool lowCutLinear = false;

    SmartDacAlarms alarms;
    int alarmDelay = 0; ///< Seconds.
    QString tag;
    QString tagNumber;
    int burnout = NoBurnout;
    int movingAverage = 0; ///< 0: the channel has none; 1: switched off.
};

/// A contact without a calculation has none, nor have digital and pulse inputs.
bool HasSmartDacBias(SmartDacModuleKind kind, const SmartDacSetupChannelInfo& channel);
/// Only such a relay combines alarms, holds and resets.
bool IsSmartDacAlarmRelay(const SmartDacSetupChannelInfo& channel);
/// An analog output that follows a channel.
bool IsSmartDacTransmission(const SmartDacSetupChannelInfo& channel);

struct SmartDacMathChannelInfo {
    int number = 0;
    bool on = false;
    QString expression;
    int decimals = 2;
    // These are in the channel's unit, as are the values of its alarms.
    double spanMin = 0;
    double spanMax = 100;
    QString unit;
    SmartDacAlarms alarms;
    int alarmDelay = 0;
};

struct SmartDacSetupModuleInfo {
    int unit = 0;
    int slot = 0;
    SmartDacModuleKind kind = SmartDacModuleKind::None;
    std::vector<SmartDacSetupChannelInfo> channels = {};
};

struct SmartDacSetupInfo {
    DeviceType deviceType = NoDeviceType;
    std::vector<SmartDacSetupModuleInfo> modules;
    std::vector<SmartDacMathChannelInfo> mathChannels;
    std::vector<double> constants;
    int communicationChannels = 0;
    QByteArray text; ///< The whole file, whose lines a save replaces.

    /// Null for a module or a channel that the setup does not have.
    SmartDacSetupModuleInfo* FindModule(int channelNumber);
    SmartDacSetupChannelInfo* FindChannel(int channelNumber);
};
