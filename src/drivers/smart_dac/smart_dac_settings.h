#pragma once

#include "common/shared_value.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/smart_dac/smart_dac_modules.h"
#include "engine/devices/table/device_interface_data.h"

class LocalLinesReader;
class LocalLinesWriter;

/// What a measurement does with the recorder's own recording.
enum class SmartDacBackupMode : int {
    NoChanges = 0,
    Start = 1,
    StartAndStop = 2
};

/// What an alarm that the user acknowledges does in the recorder.
enum class SmartDacAlarmAckMode : int {
    No = 0,
    AllAlarms = 1,
    ChannelAndLevel = 2
};

struct SmartDacCredentials {
    QString user;
    QString id;
    QString password;
    QString ftpUser;
    QString ftpPassword;

    bool operator==(const SmartDacCredentials&) const = default;
};

/// A place in the device's scan record.
struct SmartDacChannel {
    QString name;
    SmartDacChannelKind kind = SmartDacChannelKind::OtherInput;
    SmartDacModuleKind moduleKind = SmartDacModuleKind::None;
};

/// The settings of a recorder, and how it is equipped.
struct SmartDacDeviceInfo : DriverData {
    static constexpr int LargeModel = 2;

    QString serialNumber;
    QString firmwareVersion;
    int modelCode = 1; ///< `LargeModel`, or else 1.
    std::vector<SmartDacModuleInfo> modules;
    QStringList options;
    /// The outputs that are free for the program, by their channel names.
    QStringList manualDigitalOutputs;
    QStringList manualAnalogOutputs;
    std::vector<bool> beginsAtFourMilliamperes; ///< For each of those analog outputs; unknown until it is asked.
    std::vector<int> pidLoops;                  ///< Unit, slot and loop: 131.
    DeviceType deviceType = NoDeviceType;       ///< As the recorder names itself.
    int moduleChannels = 0;
    int mathChannels = 0;
    int communicationChannels = 0;
    SmartDacCredentials credentials;
    SmartDacBackupMode backupMode = SmartDacBackupMode::NoChanges;
    SmartDacAlarmAckMode alarmAckMode = SmartDacAlarmAckMode::No;
    /// Found by the device test. Only an administrator sets the clock and sends setups.
    SharedValue<RecorderUserLevel> userLevel = RecorderUserLevel::Unknown;

    int ChannelCount() const { return moduleChannels + mathChannels + communicationChannels; }
    /// In the order of the scan record.
    std::vector<SmartDacChannel> Channels() const;
    /// All but the credentials, which belong to one recorder.
    void TakeOver(const SmartDacDeviceInfo& other);
    /// Only what the recorder tells about itself.
    void TakeEquipment(const SmartDacDeviceInfo& fresh);
    /// Only what the user may change while the recorder is measured.
    void TakeWhileMeasured(const SmartDacDeviceInfo& other);

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
