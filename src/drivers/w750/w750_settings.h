#pragma once

#include "drivers/w750/w750_modules.h"
#include "engine/project/import/device_file_scaling.h"

#include <mutex>

class LocalLinesReader;
class LocalLinesWriter;

/// PFC controllers have another file system and another process image than the older ones.
constexpr bool W750IsPfc(int controllerCode)
{
    return controllerCode / 100 == 81 || controllerCode / 100 == 82;
}

enum class W750OutputMarkerKind : unsigned {
    None = 0,
    Digital = 1,
    Analog = 2
};

/// The values of `variant`.
enum class W750Map : int {
    Unknown = 0,
    Qorn = 1, ///< Of controllers that run the QORN program.
    Plain = 2
};

/// First registers of the areas in which a controller takes commands and keeps its values; `W750DetectRegisterMap`
/// chooses them.
struct W750RegisterMap {
    W750Map variant = W750Map::Unknown;
    int commandRegister = 0x3800;
    int replyRegister = 0x3800;
    int inputImageRegister = 0;
    int dataAreaRegister = 0; ///< Analog values, or the block with all values of a QORN controller.
    int markerRegister = 0;
    int outputMarkerRegister = 0;
    int clampRegister = 0;  ///< Values of the power modules, first half.
    int clampRegister2 = 0; ///< The second half.
    int counterAreaRegister = 0;
    int digitalInputAreaRegister = 0;
    int outputAreaRegister = 0;  ///< Analog outputs that go through the QORN program.
    int outputAreaRegister2 = 0; ///< Its digital outputs, packed.
    int mathAreaRegister = 0;
};

/// A linear scaling; none while the raw limits are equal.
struct W750Scaling {
    float rawLow = 0;
    float rawHigh = 0;
    float scaledLow = 0;
    float scaledHigh = 0;

    static W750Scaling Of(const DeviceScalingInfo& scaling) { return {scaling.x1, scaling.y1, scaling.x2, scaling.y2}; }
    bool IsOn() const { return rawLow != rawHigh; }
    double Apply(double raw) const
    {
        return (raw - rawLow) * (scaledHigh - scaledLow) / (rawHigh - rawLow) + scaledLow;
    }
};

/// The scalings of a measurement, by channel of the scan record. Scripts change them while it runs.
class W750LiveScalings {
public:
    explicit W750LiveScalings(const std::vector<DeviceChannelInfo>& channels);
    void Set(int channel, const W750Scaling& scaling);
    void CopyTo(std::vector<W750Scaling>& target) const;

private:
    mutable std::mutex m_mutex;
    std::vector<W750Scaling> m_scalings;
};

/// What nothing in a running measurement builds on, so that the user can change it meanwhile.
struct W750QornOptions {
    QString qornPassword; ///< Goes ahead of every command.
    QString commandFile;  ///< Of the user's PLC program.

    // Its recording on the SD card
    bool autoBackup = false; ///< Starts with the measurement.
    float backupSampleRate = 1;
    int backupFileSize = 1;
    int lowDiskSpaceAction = 0;

    // Its upload of the recorded files
    bool ftpUploadEnabled = false;
    QString ftpUploadServer;
    int ftpUploadPort = 21;
    QString ftpUploadUser;
    QString ftpUploadPassword;
    QString ftpUploadDirectory;

    // The FTP server in the controller
    QString loginUser = "admin";
    QString loginPassword = "pmrx";
    int ftpPort = 21;
};

/// What the user has set, and what follows from the modules.
struct W750UserSettings : W750QornOptions {
    static constexpr int DefaultOutputMarkers = 128;
    static constexpr int MaxMarkers = 500;
    static constexpr int MathChannelCount = 100;

    int controllerCode = 0; ///< The number behind "750-"; 0 while it is not known.
    std::vector<W750ModuleInfo> modules;
    int markerCount = 0;      ///< Markers of the controller that are recorded.
    bool markersOnly = false; ///< The modules are not read.
    std::vector<W750OutputMarkerKind> outputMarkerKinds =
        std::vector<W750OutputMarkerKind>(DefaultOutputMarkers); ///< M1, M2 and so on.
    std::vector<DeviceScalingInfo> userScalings;                 ///< One for each analog channel and marker.

    // The QORN program
    bool isQorn = false; ///< Found out at the start of a measurement.
    float qornVersion = 0;
    bool useSetupFunctions = false; ///< From version 2.0 on: its own channel settings hold.
    bool mathChannels = false;      ///< Its 100 computed channels are recorded.
    QString macAddress;
    std::vector<int> qornModuleIds;

    // From `BuildModuleLayout`
    int inputWords = 0;                ///< Of the input process image.
    int inputChannelCount = 0;         ///< Of the modules. The markers follow them in the
                                       ///< scan record, then the math channels.
    std::vector<unsigned> moduleOrder; ///< The modules in the order of the process image.
    std::vector<WPCInfo> clamps;       ///< The power modules.
};

/// What belongs to the controller at hand and is not copied with the settings.
struct W750ControllerState : W750RegisterMap {
    int analogInputCount = 0;
    int digitalInputCount = 0;
    int counterCount = 0;
    int outputWords = 0; ///< Of the output process image. The digital outputs follow them.
    int digitalOutputCount = 0;
    std::vector<int> qornModuleVariants;
    std::shared_ptr<W750LiveScalings> liveScalings; ///< Null outside a measurement.
};

/// The settings of one device. A copy, as the dialogs edit it, knows nothing of the controller: a copy that takes part
/// in a dialogue with the device has to go through `W750DetectRegisterMap` first. Assigning it back leaves the device's
/// own knowledge alone.
struct W750DeviceInfo : ScaledDeviceSettings, W750UserSettings, W750ControllerState {
    W750DeviceInfo() = default;
    W750DeviceInfo(const W750DeviceInfo& other) : ScaledDeviceSettings(), W750UserSettings(other) {}
    W750DeviceInfo& operator=(const W750DeviceInfo& other)
    {
        W750UserSettings::operator=(other);
        return *this;
    }

    /// For a measurement: a copy that knows the controller too.
    std::unique_ptr<W750DeviceInfo> CloneWithState() const;

    /// From the dialog, or from a file that another program has changed.
    void TakeWhileMeasured(const W750DeviceInfo& other) { static_cast<W750QornOptions&>(*this) = other; }

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
    std::vector<DeviceScalingInfo> ChannelScalings() const override { return userScalings; }

private:
    void ReadQornLines(LocalLinesReader& reader);
};
