#pragma once

#include <QString>

#include <filesystem>
#include <vector>

namespace platform {

/// The files that processes of this computer have open for writing now, as far as this user may know. Any thread.
class WrittenFiles {
public:
    WrittenFiles();

    bool Contains(const QString& path) const;
    /// False when it may not know what other users' processes have open.
    bool IsComplete() const { return m_isComplete; }

private:
    bool m_isComplete = true;
    std::vector<std::filesystem::path> m_files;
};

/// Whether a process of this user that has the file open accepts connections at the port. Any thread.
bool IsListening(const std::filesystem::path& openFile, int port);

} // namespace platform
