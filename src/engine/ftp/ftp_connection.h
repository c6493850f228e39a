#pragma once

#include "engine/ftp/ftp_listing.h"

#include <functional>
#include <limits>
#include <memory>

/// A remote folder with all below it. Names are without their folder.
struct FTPFolder {
    QString name;
    QString path;
    std::vector<FTPFolder> subfolders = {};
    std::vector<FTPFileInfo> files = {};

    /// The remote path of one of its entries.
    QString PathOf(const QString& entry) const;
};

/// One session with an FTP server, in passive and binary mode. Remote paths reach the server as they are given, and
/// relative ones start at the login folder. Every call waits, at most half a minute for a silent server, and a failure
/// is traced. Any one thread but the measurement thread.
class FTPConnection {
public:
    static constexpr int DefaultPort = 21;
    static constexpr std::size_t Unlimited = std::numeric_limits<std::size_t>::max();

    FTPConnection();
    FTPConnection(const FTPConnection&) = delete;
    FTPConnection& operator=(const FTPConnection&) = delete;
    ~FTPConnection();

    /// With `showProgress`, transfers show a window in which the user can cancel them. An empty user is anonymous.
    bool Open(const QString& server, int port, const QString& user, const QString& password, bool showProgress = true);
    void Close();
    bool IsOpen() const { return m_session != nullptr; }

    bool CreateDirectory(const QString& remoteFolder);
    bool DeleteFile(const QString& remotePath);
    /// The local file is replaced only by a complete one.
    bool DownloadFile(const QString& remotePath, const QString& localPath);
    bool UploadFile(const QString& localPath, const QString& remotePath);

    /// Adds to `Files` those of the folder and its subfolders that are not empty and match the pattern, and gives
    /// them as a tree too. It stops soon after `maximum` files. False when the folder, also in lower case, cannot be
    /// listed, or the listing breaks off.
    bool ListFiles(const QString& folder, const QString& pattern = {}, FTPFolder* tree = nullptr,
                   std::size_t maximum = Unlimited);
    /// Since `Open`, by their remote paths, sorted within each folder.
    const std::vector<FTPFileInfo>& Files() const { return m_files; }

    /// Lets the user choose among the folder's files, and copies them to the local folder or imports them. Returns
    /// the path of the project, if one was made, for the caller to open. GUI thread.
    QString DownloadAndImport(const QString& folder, const QString& pattern, const QString& localFolder);

    /// Gets the bytes of the running transfer, at least once a second in any call. False cancels the call.
    std::function<bool(std::int64_t bytes)> onProgress;
    /// Whether the last call was cancelled, by `onProgress` or by the user.
    bool WasCancelled() const { return m_cancelled; }

private:
    struct Session;
    struct Transfer;
    enum class ListResult {
        Listed,
        Refused,
        Broken
    };

    bool Perform(Transfer& transfer);
    bool PerformOnce(Transfer& transfer);
    bool SendCommand(const char* verb, const QString& argument);
    QByteArray EncodeName(const QString& name);
    bool Fetch(const QString& remotePath, const QString& localPath, bool ownWindow);
    ListResult ReadFolder(const QString& path, std::vector<FTPFileInfo>& entries);
    ListResult ListFolder(FTPFolder& folder, const QString& pattern, std::size_t maximum, int depth);
    bool FetchChosen(const std::vector<FTPFileInfo>& chosen, const QString& localFolder, QStringList& fetched);

    std::unique_ptr<Session> m_session;
    std::vector<FTPFileInfo> m_files;
    bool m_showProgress = true;
    bool m_cancelled = false;
    int m_foldersLeft = 0;
};

/// The sessions of scripts, which know them by number. When too many are open, the one that was not used for longest
/// ends. Any thread.
class FTPSessionRegistry {
public:
    /// The number, which is never 0.
    static int Register(std::shared_ptr<FTPConnection> connection);
    /// Null for an unknown number.
    static std::shared_ptr<FTPConnection> FindByHandle(int handle);
    /// The session closes with its last user.
    static void Unregister(int handle);
};
