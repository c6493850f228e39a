#pragma once

#include "engine/devices/table/device_table.h"
#include "features/scripting/script_method.h"

/// A parameter that takes the index of a configured device.
struct ScriptDevice {
    int index;

    DeviceInterfaceData* operator->() const { return &GetDevice(index); }
};

template <>
struct ScriptParameter<ScriptDevice> {
    static constexpr int Arguments = 1;
    static std::optional<ScriptDevice> Read(ScriptCall& call)
    {
        const int index = call.Next<int>();
        return IsConfiguredDevice(index) ? std::optional(ScriptDevice{index}) : std::nullopt;
    }
};
