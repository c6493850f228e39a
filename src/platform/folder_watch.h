#pragma once

#include <QHash>
#include <QString>

namespace platform {

/// Sees what any program on this computer, whoever runs it, does with the files of some folders. One thread at a time.
class FolderWatch {
public:
    enum class Activity {
        Unseen, ///< Nothing since the watch began, or it is on a network drive.
        Written,
        Closed, ///< By a program that had it open for writing.
        MovedIn,
    };

    FolderWatch();
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;
    FolderWatch& operator=(const FolderWatch&) = delete;

    /// To be called again from time to time, as folders come and go.
    void Watch(const QString& folder, bool withSubfolders);
    /// Takes notice of what has happened by now.
    void Update();
    /// What happened last to the file.
    Activity LastActivity(const QString& path) const;

private:
    struct WatchedFile {
        Activity activity = Activity::Unseen;
        int openings = 0; ///< Of those seen, how many are still open.
    };

    void WatchOne(const QByteArray& folder);
    static void Note(std::uint32_t event, WatchedFile& file);

    const int m_descriptor;
    QHash<int, QByteArray> m_folders;
    QHash<QByteArray, WatchedFile> m_files;
};

} // namespace platform
