#pragma once

#include "drivers/kit/recorder/recorder_scans.h"

/// The scans of each model. Any thread.
class DXScanReader : public RecorderScanReader {
public:
    DXScanReader(QByteArrayView block, const DeviceInterfaceData& device);

    /// The size of a block with so many.
    static qsizetype BlockSize(const DeviceInterfaceData& device, int scans);

protected:
    Entry MakeEntry(const DeviceChannelInfo& channel, QByteArrayView head, std::int32_t raw) const override;

private:
    const DeviceType m_type;
};
