#pragma once

// The settings objects that the device layer itself creates or looks into, on behalf of their drivers.

#include "engine/devices/table/device_interface_data.h"

#include <array>
#include <functional>

struct ThermoViewSettings;

struct DeviceLocalConfigA5000 : DriverData {
    static constexpr int ValueCount = 8;

    int firstValue = 0;
    std::array<int, ValueCount> values = {};
};

/// The six numbers of a channel, which only the driver interprets.
struct PDaqBaseChannelInfo {
    std::array<int, 6> values = {0, 1, 0, 4, 0, 4};
};

struct PDaqSettings : DriverData {
    static constexpr int ExtraValueCount = 4;

    int firstValue = 0;
    int secondValue = 0;
    QString name;
    int fourthValue = 0;
    std::vector<PDaqBaseChannelInfo> channels;
    std::array<int, ExtraValueCount> extraValues = {};
};

/// The settings object of a WT power analyser.
struct WTSettingsInfo : DriverData {
    QString user = "anonymous";
    QString password;
    QString usbId = "1";
    bool harmonics = false;
    int harmonicOrder = 40;
    bool remoteLockout = true;
    int listItems = 64;

    int ChannelCount() const
    {
        constexpr int NormalItems = 255;
        return NormalItems + (harmonics ? listItems * (harmonicOrder + 2) : 0);
    }
};

/// What the standard dialog edits of the settings object of an ADAM-6000 module.
struct Adam6000Options : DriverData {
    bool counter16Bit = false;  ///< A6051
    QStringList outputComments; ///< A6060 and A6066: one for each relay
};

/// The settings object of a thermal camera.
struct ThermalDriverSettings : DriverData {
    virtual ThermoViewSettings& ImageSettings() = 0;
    virtual void CopyImageSettingsTo(ThermoViewSettings& target) const = 0;
    /// How the images are shown that were recorded with these settings.
    virtual void DescribeRecording(ThermoViewSettings& target) const = 0;
    /// False for images that are computed from recorded values whenever they are shown.
    virtual bool RecordsImages() const { return true; }
    /// The devices from whose values a combining device builds its image.
    virtual std::vector<DeviceId> InputDevices() const { return {}; }

    /// During `SendImageCommand`, the window's copy.
    ThermoViewSettings* window = nullptr;
};

/// The image settings of a thermal camera; null for any other device.
ThermoViewSettings* GetDeviceSettingsRecord(int index);
/// False, and nothing is copied, when the device has none.
bool CopyDeviceUpdateInfo(int index, ThermoViewSettings& target);

/// One of the commands of the window in which the user draws a camera's zones: `DEV_CMD_IR_CONNECT`, which tells size
/// and scale, and so on. `window` is its own copy of the image settings. New images go to their `frameBuffer`. GUI
/// thread.
DeviceStatus SendImageCommand(DeviceCommand code, int index, ThermoViewSettings& window, int parameter = 0);

/// Makes a camera's settings object from its lines.
using ThermalSettingsReader = std::function<std::unique_ptr<ThermalDriverSettings>(const QByteArray& lines)>;
void RegisterThermalSettingsReader(DeviceType type, ThermalSettingsReader reader);
/// The camera need not be in the device table. Null for a type that has no reader.
std::unique_ptr<ThermalDriverSettings> ReadThermalSettings(DeviceType type, const QByteArray& lines);
