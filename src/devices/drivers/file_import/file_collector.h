#pragma once

#include "common/files/file_listing.h"
#include "devices/drivers/file_import/file_driver_settings.h"

#include <QSet>

#include <stop_token>

/// Finds the files of a file-import device and turns them into its scan records. It works with its own copy of the
/// settings, and logs each trouble once. One thread at a time.
class FileCollector {
public:
    FileCollector(QString deviceName, FileDriverSettings settings, int channels);

    /// The files that are waiting, the oldest first. Those that were written a moment ago may not be whole yet, and
    /// are left out.
    std::vector<FoundFile> FindFiles();
    bool IsOneForEachSource(const std::vector<FoundFile>& files) const;

    /// Imports the oldest file of each source, removes or moves it, and returns the scan records: those files side by
    /// side, with the times of the longest. A file that cannot be imported, or not be put away, stays and is not used.
    std::vector<std::uint8_t> Collect(const std::vector<FoundFile>& files, const std::stop_token& stop = {});

private:
    /// The scans of one imported file.
    struct FDProjectInfo {
        int fileChannels = 0;
        QString deviceId;
        int blockLength = 0;
        qsizetype scanCount = 0;
        QByteArray data;
    };
    /// By source.
    using TakenFiles = std::vector<std::optional<FDProjectInfo>>;

    bool IsInMoveDirectory(const QString& path) const;
    std::optional<std::size_t> FindSource(const QString& path, const QString& deviceId) const;
    std::optional<std::size_t> TakeFile(const FoundFile& file, TakenFiles& taken);
    std::optional<FDProjectInfo> Import(const QString& path) const;
    bool PutAway(const QString& path) const;
    std::vector<std::uint8_t> MakeRecords(const TakenFiles& taken, const FDProjectInfo& timeSource) const;
    void Complain(const QString& path, const char* trouble);
    void Log(const char* trouble, const QString& path) const;

    const QString m_deviceName;
    const FileDriverSettings m_settings;
    const int m_channels;
    QSet<QString> m_complainedOf;
    QSet<QString> m_missingFolders;
};
