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
    std::array<int, 10> numbers = {};
    QString text;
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
    virtual void DLLGetAdditionalDeviceChannelData(int /*device*/, std::span<std::byte> /*values*/) {}
    /// The definition of a digital output.
    virtual std::optional<QString> DLLAddDO(int /*device*/) { return std::nullopt; }
    virtual void DLLSetDO(int /*device*/, int /*outputNumber*/, bool /*on*/) {}

    // The field image.

    virtual void DLLDeviceZoneInfo(int /*device*/, const QStringList& /*texts*/, std::span<const int, 3> /*numbers*/) {}
    /// Seven values for each zone.
    virtual void DLLDV2DZoneInfo(int /*device*/, std::span<const float> /*zones*/) {}
    /// True when the library has computed the field from the inputs.
    virtual bool DLLF2D(std::span<const int, 5> /*numbers*/, std::span<float> /*inputs*/, std::span<float> /*field*/)
    {
        return false;
    }
    virtual bool DLLF2DInfo(int /*device*/, std::span<int, 2> /*values*/) { return false; }
};
