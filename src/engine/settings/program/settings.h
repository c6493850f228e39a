#pragma once

#include "engine/settings/program/base_config_info.h"

#include <functional>
#include <memory>

/// An immutable snapshot of the program settings: one short lock and no copy, so a worker takes one per pass. Hold the
/// pointer for as long as you use references into it. Any thread.
std::shared_ptr<const BaseConfigInfo> Settings();

/// Publishes a changed copy; it does not write the file. Any thread, but not from inside another change.
void ChangeSettings(const std::function<void(BaseConfigInfo&)>& change);

/// False in client operation.
bool IsDataAcquisitionServer();
