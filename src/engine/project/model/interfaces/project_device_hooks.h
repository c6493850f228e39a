#pragma once

#include "engine/devices/device_hooks.h"

/// Answers the device layer's questions about a project. The application connects one at start-up.
class ProjectDeviceHooks final : public DeviceProjectHooks {
public:
    std::optional<bool> RemoteDigitalOutputState(const CProject& project, const QString& name) override;
};
