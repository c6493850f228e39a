#pragma once

#include "engine/devices/table/device_interface_data.h"
#include "engine/project/import/import_options.h"

class CProject;

/// The settings of a device that writes measurement protocols, which name their columns after its items.
struct ProtocolDeviceSettings : DriverData {
    /// Without regard to case; empty when the device has no such item.
    virtual QString ChannelNameOfItem(const QString& item) const = 0;
};

/// Reads the semicolon format that is headed "Messwert-Protokollierung". The new project; null on failure, about which
/// it says nothing. With `IMPORT_HEADER_ONLY` the project has just its serial number and times, and no files.
std::shared_ptr<CProject> ImportMeasurementProtocol(const QString& filePath, const QString& projectPath,
                                                    ImportOptions options);
