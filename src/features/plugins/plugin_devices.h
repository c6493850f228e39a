#pragma once

#include "common/connector.h"
#include "engine/hooks/plugin_device_hooks.h"
#include "features/plugins/plugin_library.h"

/// The plug-in's entries for the devices that it serves, connected while this lives.
class PluginDevices final : public PluginDeviceHooks {
public:
    explicit PluginDevices(const PluginLibrary& library) : m_library(library) {}

    std::optional<PluginHardwareInfo> DLLGetDeviceHardwareInfo(int device) override;
    bool DLLAllowDNR(int device) override;
    std::optional<int> DLLGetScanData(int device, std::span<std::byte> buffer, int number) override;
    std::optional<PluginDeviceData> DLLGetData(int device, std::span<std::byte> buffer, int number) override;
    void DLLDataComputations(int device, std::span<std::byte> data) override;
    QStringList DLLGetAdditionalDeviceChannels(int device) override;
    void DLLGetAdditionalDeviceChannelData(int device, std::span<float> values, std::span<int> flags) override;
    std::optional<QString> DLLAddDO(int device) override;
    void DLLSetDO(int device, int outputNumber, bool on) override;
    void DLLDeviceZoneInfo(int device, std::span<const PluginZone>, int width, int height) override;
    void DLLDV2DZoneInfo(int device, std::span<const PluginZone>) override;
    PluginField DLLF2D(std::span<const int, 5> numbers, std::span<float> inputs, std::span<float> field) override;
    bool DLLF2DInfo(int device, std::span<int, 2> values) override;

private:
    /// The values begin with the device's type, specifier and index.
    PluginCall Call(PluginEntry entry, int device, std::initializer_list<PluginText> texts = {},
                    std::initializer_list<std::intptr_t> further = {}) const;

    const PluginLibrary& m_library;
    Connection<PluginDeviceHooks> m_connection{*this};
};
