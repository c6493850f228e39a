#pragma once

#include "common/time/time_value.h"

#include <QString>
#include <QStringList>

#include <array>
#include <cstddef>
#include <optional>
#include <span>

/// What the library tells about a device that it serves.
struct PluginHardwareInfo {
    int width = 0;
    int height = 0;
    int bytesPerValue = 0;
    int valueEncoding = 0;
    int lowerLimit = 0;
    int upperLimit = 0;
    float calibrationStep = 0;
    float calibrationBase = 0;
    float tableFactor = 0;
    float tableOffset = 0;
    QString serial;
};

/// A zone of a field image.
struct PluginZone {
    std::array<int, 4> corners = {}; ///< left, top, right, bottom
    int computation = 0;
    int kind = 0;
};

enum class PluginField {
    NotHandled = 0,
    Computed = 1,
    Failed = 2,
    Skip = 3,
};

/// The library's answer to a poll.
struct PluginDeviceData {
    int result = 0;
    int statusBits = 0; ///< to be added to those of the device
    std::optional<TimeValue> dataTime;
};

/// The entry points of the user's custom library that the DV2D driver calls, named as the library exports them. Each
/// default is what happens when it lacks that entry point. `device` is an index in the device table. A hook runs on
/// the thread that called the driver.
class PluginDeviceHooks {
public:
    virtual ~PluginDeviceHooks() = default;

    virtual std::optional<PluginHardwareInfo> DLLGetDeviceHardwareInfo(int /*device*/) { return std::nullopt; }
    /// Whether the device may be reported as not responding.
    virtual bool DLLAllowDNR(int /*device*/) { return false; }

    // Data. The library fills the buffer.

    virtual std::optional<int> DLLGetScanData(int /*device*/, std::span<std::byte> /*buffer*/, int /*number*/)
    {
        return std::nullopt;
    }
    virtual std::optional<PluginDeviceData> DLLGetData(int /*device*/, std::span<std::byte> /*buffer*/, int /*number*/)
    {
        return std::nullopt;
    }
    virtual void DLLDataComputations(int /*device*/, std::span<std::byte> /*data*/) {}

    // Channels and outputs of the library's own.

    /// From `DLLGetAdditionalDeviceChannels2` where the library has that.
    virtual QStringList DLLGetAdditionalDeviceChannels(int /*device*/) { return {}; }
    /// One value and one flag for each of those.
    virtual void DLLGetAdditionalDeviceChannelData(int /*device*/, std::span<float> /*values*/,
                                                   std::span<int> /*flags*/)
    {
    }
    /// The definition of a digital output.
    virtual std::optional<QString> DLLAddDO(int /*device*/) { return std::nullopt; }
    virtual void DLLSetDO(int /*device*/, int /*outputNumber*/, bool /*on*/) {}

    // The field image.

    virtual void DLLDeviceZoneInfo(int /*device*/, std::span<const PluginZone>, int /*width*/, int /*height*/) {}
    virtual void DLLDV2DZoneInfo(int /*device*/, std::span<const PluginZone>) {}
    /// `numbers` are device type, specifier, columns, rows, and 1 in a replay.
    virtual PluginField DLLF2D(std::span<const int, 5> /*numbers*/, std::span<float> /*inputs*/,
                               std::span<float> /*field*/)
    {
        return PluginField::NotHandled;
    }
    virtual bool DLLF2DInfo(int /*device*/, std::span<int, 2> /*values*/) { return false; }
};
