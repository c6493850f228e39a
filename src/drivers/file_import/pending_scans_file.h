#pragma once

#include "common/files/file_listing.h"
#include "drivers/file_import/file_driver_settings.h"
#include "platform/file.h"

/// Scan records that are imported, and how far the measurement has got with them.
struct PendingScans {
    std::vector<std::uint8_t> records = {};
    std::size_t handedOver = 0;        ///< Bytes.
    std::vector<FoundFile> files = {}; ///< Those that the records were made of.
};

/// Keeps a device's pending scans in the device data folder. Their own files are gone, and recording them can take
/// hours, so they must outlast the measurement and the program. One thread at a time.
class PendingScansFile {
public:
    PendingScansFile(const DeviceInterfaceData& device, const FileDriverSettings& settings);

    /// What an earlier measurement has left. A file that is damaged or was made for other sources is set aside.
    PendingScans Load();
    /// On the disk when it returns true.
    bool Store(const PendingScans& scans);
    void NoteHandedOver(std::size_t bytes);
    void Remove();

private:
    std::optional<PendingScans> Parse(QByteArrayView content) const;

    const QString m_deviceName;
    const QString m_path;
    const std::size_t m_recordSize;
    const QByteArray m_layout;
    platform::File m_file; ///< Open while scans are being handed over.
};
