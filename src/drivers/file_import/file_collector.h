#pragma once

#include "drivers/file_import/pending_scans_file.h"
#include "platform/folder_watch.h"
#include "platform/open_files.h"

#include <QHash>
#include <QSet>

#include <stop_token>

/// An identifier of `taker` that also fits the files for a longer one of `owner`, if both search the same folder.
QString FindAmbiguousIdentifier(const FileDriverSettings& taker, const FileDriverSettings& owner);

/// Finds the files of a file-import device and turns them into its scan records. It works with its own copy of the
/// settings, and logs each trouble once. One thread at a time.
class FileCollector {
public:
    /// `others` are the settings of the other file-import devices, whose files stay where they are.
    FileCollector(QString deviceName, FileDriverSettings settings, int channels,
                  std::vector<FileDriverSettings> others = {});

    /// The files that are waiting, the oldest first. Those that may still be written to are left out.
    /// Whether a drive on which it searches has to be waited for.
    bool AwaitsDrive() const;
    std::vector<FoundFile> FindFiles();
    bool IsOneForEachSource(const std::vector<FoundFile>& files) const;

    /// Imports the oldest file of each source, removes or moves it, and returns the scan records: those files side by
    /// side, with the times of the longest. A file that cannot be imported, or not be put away, stays and is not used.
    /// No file goes before its scans are in `store`.
    PendingScans Collect(const std::vector<FoundFile>& files, PendingScansFile& store,
                         const std::stop_token& stop = {});
    /// For files whose scans are stored: the program may have been killed before it could remove or move them.
    void PutAwayLeftFiles(const std::vector<FoundFile>& files);

private:
    /// The scans of one imported file.
    struct FDProjectInfo {
        int fileChannels = 0;
        QString deviceId;
        int blockLength = 0;
        qsizetype scanCount = 0;
        QByteArray data;
        FoundFile origin = {};
    };
    /// By source.
    using TakenFiles = std::vector<std::optional<FDProjectInfo>>;

    /// When a file was first seen as it is now.
    struct Sighting {
        std::int64_t modified = 0;
        double since = 0;
        bool hasChanged = false;
        std::optional<double> rowInterval = {}; ///< In seconds, once it was needed.
    };

    bool IsFinished(const FoundFile& file, const std::vector<FoundFile>& all);
    bool HasSuccessor(const FoundFile& file, const std::vector<FoundFile>& all) const;
    double FindRowInterval(const QString& path) const;
    bool IsInMoveDirectory(const QString& path) const;
    std::optional<std::size_t> FindSource(const QString& path, const QString& deviceId) const;
    bool IsForOtherDevice(const QString& path, const QString& deviceId) const;
    bool TakeFile(const FoundFile& file, TakenFiles& taken, PendingScansFile& store);
    /// `unread` gets the first cell that it could not read, if that was why it failed.
    std::optional<FDProjectInfo> Import(const QString& path, QString* unread = nullptr) const;
    bool PutAway(const QString& path);
    PendingScans MakeScans(const TakenFiles& taken) const;
    std::vector<std::uint8_t> MakeRecords(const TakenFiles& taken, const FDProjectInfo& timeSource) const;
    void Complain(const QString& path, const char* trouble, const QString& place = {});
    void Log(const char* trouble, const QString& path, const QString& place = {}) const;

    const QString m_deviceName;
    const FileDriverSettings m_settings;
    const int m_channels;
    const std::vector<FileDriverSettings> m_others;
    QHash<QString, Sighting> m_sightings;
    platform::FolderWatch m_watch;
    std::optional<platform::WrittenFiles> m_writtenFiles; ///< In this look, once it was needed.
    QHash<QString, std::int64_t> m_leftFiles; ///< with nothing for this device in them, and when they were written
    QStringList m_strangers;                  ///< what this cycle has found that is for no device
    QSet<QString> m_complainedOf;
    QSet<QString> m_missingFolders;
};
