#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "engine/devices/table/device_id.h"
#include "engine/project/model/channels/alarm_level.h"

#include <QString>

#include <array>
#include <cstdint>

// Longer texts are cut to these lengths by whoever stores them.
inline constexpr int MaxInputNameLength = 10;
inline constexpr int MaxUnitLength = 10;
inline constexpr int MaxTagLength = 50;
inline constexpr int MaxCommentLength = 50;
inline constexpr int MaxFormulaLength = 500;

inline constexpr int OutputsPerChannel = 5;
inline constexpr int UserColumnCount = 15;

/// Where a channel is shown: the check columns of the configuration grid.
enum class DisplayFlag : std::uint32_t {
    Text = 0x1,
    Graphic = 0x2,
    Standard = 0x4, ///< set for every new channel
    Export = 0x8,
    Digital = 0x10,
    Logarithmic = 0x20,
};

enum class ChannelOption : std::uint32_t {
    MathOn = 0x1,         ///< "M-On": the formula is in use
    UnitFromDevice = 0x2, ///< cleared when the user edits the unit
};

/// "Reference m.": which result of the zero measurement is subtracted.
enum class ZeroCorrection : std::int32_t {
    Off,
    RawData,
    MathData
};
/// "Data": record the device's value, record it as skipped, or hold the last one.
enum class DataMode : std::int32_t {
    On,
    Off,
    Hold
};
/// "ST": when a channel is written in `SaveMode::ChangedValues`.
enum class SavingType : std::int32_t {
    EveryNthScan,
    DeadBand
};
/// An integrator is a counter reading that wraps at its maximum.
enum class ChannelType : std::int32_t {
    Standard,
    Integrator
};
enum class NumberFormat : std::int32_t {
    Automatic,
    FixedPoint,
    Exponent3,
    Exponent6,
    Exponent9,
    Exponent12
};

/// An analog output that follows the channel's value.
struct ChannelOutput {
    QString outputName; ///< in the program's analog-output list; empty for none
    bool scaling = false;
    float inputLow = 0;    ///< "x1"
    float inputHigh = 100; ///< "x2"
    float outputLow = 4;   ///< "y1"
    float outputHigh = 20; ///< "y2"
    bool useDeadBand = false;
    float deadBand = 0;

    bool operator==(const ChannelOutput&) const = default;
};

/// An analog output that carries the mask of the channel's active alarm levels.
struct AlarmAnalogOutput {
    bool enabled = false;
    QString outputName;

    bool operator==(const AlarmAnalogOutput&) const = default;
};

struct UserColumnValue {
    int number = 0; ///< of a check-box column
    QString text;

    bool operator==(const UserColumnValue&) const = default;
};

/// The eleven levels of a new channel.
std::array<AlarmLevelSettings, AlarmLevelCount> DefaultAlarmLevels();

/// Everything of a channel's record in the project file ("#~ChnInfo:"). The numbers are places in its main line.
struct ChannelSettings {
    DeviceType deviceType{}; ///< 1
    // Here, as each scan looks at these three.
    ZeroCorrection zeroCorrection = ZeroCorrection::Off; ///< 10
    DataMode dataMode = DataMode::On;                    ///< 11

    int specifier = 0;             ///< 2; tells devices of one type apart, 1 for math channels
    Color color = 0;               ///< 3
    double displayHigh = 100;      ///< 4, "YMax"
    double displayLow = 0;         ///< 5, "YMin"
    int decimals = 4;              ///< 6, low four bits
    bool automaticDecimals = true; ///< 6, bit 0x10: the decimals follow the device
    Flags<ChannelOption> options{ChannelOption::UnitFromDevice}; ///< 7
    int marker = 0;                                              ///< 8; trend marker 0 to 7
    /// 9
    Flags<DisplayFlag> display{DisplayFlag::Text, DisplayFlag::Graphic, DisplayFlag::Standard, DisplayFlag::Export};
    double divisor = 1;                                  ///< 12; stored values are divided by it when decoded
    SavingType savingType = SavingType::EveryNthScan;    ///< 13
    float savingValue = 1;                               ///< 14, "STV": n, or the dead band
    int uniqueId = 0;                                    ///< 15; survives renumbering, 0 until assigned
    ChannelType type = ChannelType::Standard;            ///< 17
    double integratorMaximum = 0;                        ///< 18; 0 for none
    int lineWidth = 0;                                   ///< 19, "LW": 0 automatic, 1 to 4
    NumberFormat numberFormat = NumberFormat::Automatic; ///< 20

    QString inputName; ///< the channel's name on its device
    QString unit;
    QString tag;
    QString comment;
    QString formula; ///< set with `ChangeMathString`; empty for none

    std::array<AlarmLevelSettings, AlarmLevelCount> levels = DefaultAlarmLevels();
    std::array<ChannelOutput, OutputsPerChannel> outputs;
    std::array<AlarmAnalogOutput, OutputsPerChannel> alarmAnalogOutputs;
    std::array<UserColumnValue, UserColumnCount> userColumns;
    QString sqlColumnName;
    QString deviceSerial; ///< as the device reported it; shown in serial-number user columns
};
