#pragma once

// The modules that a recorder can be equipped with, and the channels that they have. Any thread.

#include <QString>

#include <vector>

/// The numbers are those of the stored settings and setup files.
enum class SmartDacModuleKind : int {
    None = 0,
    Universal = 1,
    DigitalInput = 2,
    DigitalOutput = 3,
    LowCostUniversal = 4,
    DigitalInputOutput = 5,
    Current = 6,
    LowWithstandUniversal = 7,
    Pulse = 8,
    Resistance = 9,
    Extension = 10,
    HighSpeed = 11,
    AnalogOutput = 12,
    Pid = 13,
    HighWithstandUniversal = 14,
};

enum class SmartDacChannelKind : int {
    OtherInput = 0,
    AnalogInput = 1,
    DigitalInput = 2,
    DigitalOutput = 3,
    AnalogOutput = 5,
    Pid = 6,
    Math = 100,
    Communication = 101,
};

struct SmartDacModel {
    SmartDacModuleKind kind;
    const char* name;
    int channels;
    int outputs; ///< The last of the channels.
    SmartDacChannelKind channelKind;
};

/// An entry without name and channels for a kind that the program does not know.
const SmartDacModel& SmartDacModelOf(SmartDacModuleKind kind);
/// By the start of the text that the recorder gives.
const SmartDacModel& FindSmartDacModel(QByteArrayView text);

/// Its inputs can be edited in a setup.
bool IsSmartDacInputModule(SmartDacModuleKind kind);
/// Takes voltages, thermocouples and contacts alike.
bool IsSmartDacUniversalInput(SmartDacModuleKind kind);

struct SmartDacModuleInfo {
    int unit = 0;
    int slot = 0;
    int channelCount = 0;
    int outputCount = 0;
    SmartDacModuleKind kind = SmartDacModuleKind::None;

    bool operator==(const SmartDacModuleInfo&) const = default;

    /// "0103" for channel 3 of the module in slot 1 of unit 0.
    QString ChannelName(int channel) const;
    SmartDacChannelKind KindOfChannel(int channel) const;
    /// The numbers of its output channels.
    std::vector<int> Outputs() const;
};
