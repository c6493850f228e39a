#include "platform/open_files.h"

#include "platform/drive_calls.h"
#include "platform/native_names.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

namespace platform {

namespace fs = std::filesystem;

namespace {

/// Processes may end meanwhile. False for a folder that only another user may read.
template <class Take>
bool ForEachEntry(const fs::path& folder, Take take)
{
    std::error_code error;
    for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
         entry.increment(error))
        take(entry->path());
    return error != std::errc::permission_denied;
}

template <class Take>
void ForEachProcess(Take take)
{
    ForEachEntry("/proc", [&take](const fs::path& process) {
        const char first = process.filename().c_str()[0];
        if (first >= '0' && first <= '9')
            take(process);
    });
}

/// As the links to them in a process read.
std::vector<std::string> SocketsListeningAt(int port)
{
    constexpr char Listening[] = "0A";
    std::vector<std::string> sockets;
    std::ifstream table("/proc/net/tcp");
    for (std::string line; std::getline(table, line);) {
        std::istringstream fields(line);
        std::string number, address, peer, state, queues, timer, retries, user, timeout, inode;
        fields >> number >> address >> peer >> state >> queues >> timer >> retries >> user >> timeout >> inode;
        if (state == Listening && std::strtol(address.substr(address.find(':') + 1).c_str(), nullptr, 16) == port)
            sockets.push_back("socket:[" + inode + "]");
    }
    return sockets;
}

} // namespace

WrittenFiles::WrittenFiles()
{
    ForEachProcess([this](const fs::path& process) {
        // Only the links are looked at, never the files: some of those may be on a drive that hangs.
        m_isComplete &= ForEachEntry(process / "fd", [this](const fs::path& descriptor) {
            std::error_code error;
            const fs::perms access = fs::symlink_status(descriptor, error).permissions();
            if (!error && (access & fs::perms::owner_write) != fs::perms::none)
                m_files.push_back(fs::read_symlink(descriptor, error));
        });
    });
}

bool WrittenFiles::Contains(const QString& path) const
{
    const fs::path file = CallDrive(FindDrive(path), [path] {
        std::error_code error;
        return fs::canonical(NativeName(path).constData(), error);
    });
    return !file.empty() && std::ranges::find(m_files, file) != m_files.end();
}

bool IsListening(const fs::path& openFile, int port)
{
    const std::vector<std::string> sockets = SocketsListeningAt(port);
    bool found = false;
    ForEachProcess([&](const fs::path& process) {
        struct stat owner {};
        if (found || sockets.empty() || stat(process.c_str(), &owner) != 0 || owner.st_uid != geteuid())
            return;
        bool hasFile = false;
        bool hasSocket = false;
        ForEachEntry(process / "fd", [&](const fs::path& descriptor) {
            std::error_code error;
            const fs::path target = fs::read_symlink(descriptor, error);
            hasFile |= target == openFile;
            hasSocket |= std::ranges::find(sockets, target.native()) != sockets.end();
        });
        found = hasFile && hasSocket;
    });
    return found;
}

} // namespace platform
