#pragma once

// The setup of an MX100 or MW100, as its setup files hold it. GUI thread.

#include "drivers/mx_mw/setup/mx_modes.h"
#include "engine/devices/table/device_id.h"

#include <QString>

#include <array>
#include <vector>

inline constexpr int MXAlarmLevelCount = 4; ///< The MX100 uses the first two.

struct MXSetupAlarm {
    int type = 0;                 ///< Position in "Off", "H", "L", "DH", "DL", "RH", "RL", "TH", "TL".
    int value = 0;                ///< Both are in the unit's integers.
    int release = 0;              ///< The value less the hysteresis.
    std::vector<unsigned> relays; ///< Their channel numbers. The MW100 takes one.

    /// A damaged file can name any two numbers.
    double Hysteresis() const { return static_cast<double>(value) - release; }

    bool operator==(const MXSetupAlarm&) const = default;
};

/// One channel. Its numbers are the unit's: integers without a decimal point.
struct MXSetupChannelInfo {
    bool active = false;
    int attribute = 0; ///< The MX100 reports it and gets it back.
    int channel = 1;
    int range = 0; ///< See `MXDecodeRange`.
    MXChannelKind kind = MXChannelKind::Unknown;
    int scaleDecimals = 0;
    bool isScaled = false;
    int burnout = 0;
    int filter = 0;
    int reference = 1; ///< The channel of a difference, a remote junction or a transmission.
    bool externalJunction = false;
    int junctionVoltage = 0;
    int spanLow = -2;
    int spanHigh = 2;
    int scaleLow = -1;
    int scaleHigh = 1;
    bool deEnergize = false;
    bool hold = false;
    std::array<MXSetupAlarm, MXAlarmLevelCount> alarms;
    int alarmDelay = 0; ///< MW100 only.
    QString unit;
    QString comment; ///< MX100 only.
    QString tag;
    int powerOnChoice = 0; ///< What an analog output does then: hold its value or take the preset.
    int errorChoice = 0;
    int preset = 0;
    QString alarmText; ///< Of an MW100's relay.
    /// Set: the setup line of a range that the program does not know. It is written as it was.
    QByteArray foreignLine;

    bool operator==(const MXSetupChannelInfo&) const = default;
};

/// A computed channel of the MW100.
struct MXMathChannelInfo {
    bool on = false;
    QString expression;
    int decimals = 2;
    double spanLow = 0;
    double spanHigh = 100;
    QString unit;

    bool operator==(const MXMathChannelInfo&) const = default;
};

struct MXSetupModule {
    std::uint32_t code = 0; ///< See `MXFindModule`.
    int channelCount = 0;   ///< Inputs.
};

struct MXSetupData {
    DeviceType deviceType = NoDeviceType;
    int temperatureUnit = 0; ///< MX100 only.
    QString serialNumber;
    std::array<MXSetupModule, MXSlotCount> modules;
    std::vector<MXSetupChannelInfo> channels;
    std::vector<MXMathChannelInfo> mathChannels;
    std::vector<float> constants;
    QByteArray text; ///< The MW100's whole setup file, whose lines a save replaces.

    /// Of the slot that the channel lies in.
    MXModuleKind ModuleOfChannel(int channel) const
    {
        return MXIsChannelNumber(channel) ? MXFindModule(modules[MXSlotOfChannel(channel)].code) : MXModuleKind::None;
    }
};
