#pragma once

#include "drivers/file_import/file_driver_settings.h"
#include "drivers/kit/driver_with_settings.h"
#include "engine/devices/table/device_types.h"

/// FILEDRV: the scans of files that recorders or other programs drop into folders, one for each poll and with the
/// times of their files. With the device's `trigger` new scans trigger its projects; otherwise a poll waits for one.
class FileDriver : public DriverWithSettings<FileDriverSettings> {
public:
    FileDriver() : DriverWithSettings("FileDriver", {DeviceType::FILEDRV}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer FreeDeviceData(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
};
