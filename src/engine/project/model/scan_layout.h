#pragma once

#include "common/files/file_retention_rule.h"
#include "common/flags.h"
#include "common/shared_value.h"
#include "engine/devices/table/device_id.h"
#include "engine/project/model/channels/channel.h"

#include <QHash>
#include <QString>

#include <cstdint>
#include <vector>

// The devices that a project polls and the place of each channel in a block. `InitScanDevices` derives both.

inline constexpr int MaxScanDevices = 500;

enum class ScanDeviceUse : std::int32_t {
    None = 0,     ///< only written to
    Channels = 1, ///< delivers channels of the project
    Shadow = 2,   ///< feeds a combining device, or has the external start or stop input; not stored
};

enum class ImageExportFlag : std::uint32_t {
    EachScan = 0x1
};
enum class ImageFlag : std::uint32_t {
    ScaledYAxis = 0x1,
    AddTime = 0x2
};
enum class ImageFileFormat : std::int32_t {
    Bmp,
    Jpg
};
enum class ImageTemperatureMode : std::int32_t {
    Absolute,
    OffsetToAverage
};

/// The export of a thermal camera's image: the "GDD" block of its device row, numbers first, in this order.
struct ImageExportSettings {
    Flags<ImageExportFlag> exportFlags;
    Flags<ImageFlag> imageFlags;
    int scaling = 100; ///< percent, 10 to 400
    float maximumTemperature = 1000;
    float minimumTemperature = 0;
    int palette = 0;
    int timeX = 0;
    int timeY = 0;
    ImageFileFormat format = ImageFileFormat::Bmp;
    ImageTemperatureMode temperatureMode = ImageTemperatureMode::Absolute;
    QString fileName; ///< the block's second text; its first is the device's serial number
    FileRetentionRule oldFiles;

    bool operator==(const ImageExportSettings&) const = default;
};

/// One device that a project uses: a row after "Device:". Rows and entries match by position.
struct ScanDeviceEntry {
    int deviceIndex = -1; ///< in the device table; `MathDeviceIndex` for MATHSAVE
    int driverIndex = 0;
    DeviceType deviceType{};
    int specifier = 0;
    ScanDeviceUse use = ScanDeviceUse::None;
    bool outputUse = false; ///< the project writes outputs to it
    bool active = true;
    ScanDeviceDefaults coding; ///< the three settings of the row
    QString identification;    ///< "LDD": the information text that the device gave at its last check
    QString serialNumber;
    ImageExportSettings imageExport;

    SharedValue<bool> dataReceived = false; ///< the scan in progress has it in `ProjectRunState::answers`
    int thermalRecorder = 0;                ///< the camera driver's handle; 0 while it records nothing
    QString thermalImageFile;
};

/// A device that a script added to the measurement.
struct ShadowDeviceInfo {
    int deviceIndex = -1;
    ScanDeviceUse use = ScanDeviceUse::None;
    bool outputUse = false;
};

/// The flag byte of a block.
enum class BlockFlag : std::uint8_t {
    SectionStart = 0x1, ///< first scan of a measurement: the time before it is a real gap
    PauseEnd = 0x2,
};

/// The lengths, in bytes, that follow from the channels and `DataFormat`.
struct ScanLayout {
    std::vector<Channel*> order; ///< the stored channels in block order; valid until the channel list changes
    int mathChannelCount = 0;    ///< of kind MATH
    int storedChannelCount = 0;  ///< all others
    int timeFieldSize = 9;
    int recordLength = 0; ///< of a fixed block, with its CRC
    int blockLength = 0;  ///< "Blocklen:": the record length, or the longest changed-value block
    int indexEntryLength = 20;

    // 0 for fixed blocks.
    int changedValueHeaderSize = 0; ///< time field, reserved byte and 16-bit channel count
    int presenceBitsSize = 0;

    QHash<Color, int> shadesTaken; ///< per configured colour; see `GetUniqueColor`
};
