#pragma once

#include "common/format.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/scan_record.h"

/// The newest scan as "101VDC:1.5 102V:(1) D101:0": name, unit and the value or, if that is not valid, its status.
inline QString ScanText(DeviceInterfaceData& device)
{
    QStringList texts;
    for (int channel = 0; channel < device.scanChannelCount; ++channel) {
        const DeviceChannelInfo& info = device.channelInfo.at(channel);
        const DeviceScanValue value = GetScanValue(GetScanRecord(device, 0), channel);
        texts += info.name + info.unit + ':' +
                 (value.status == ValueStatus::Valid ? Format("%g", value.value)
                                                     : Format("(%d)", static_cast<int>(value.status)));
    }
    return texts.join(' ');
}
