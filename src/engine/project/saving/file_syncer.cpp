#include "engine/project/saving/file_syncer.h"

#include "common/files/path_substitutions.h"
#include "engine/settings/messages/messages.h"
#include "platform/file_system.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto SyncPause = 10s;
constexpr auto LongestLastSync = 5s;

/// Others, such as that the file has gone, do not mean that anything is lost.
bool HasLostData(int code)
{
    constexpr std::array Codes = {EIO, ENOSPC, EDQUOT};
    return std::ranges::count(Codes, code) > 0;
}

} // namespace

FileSyncer::FileSyncer()
    : m_thread(
          "FileSyncer", SyncPause, [files = m_files](const std::stop_token&) { files->Sync(); },
          [files = m_files] { files->Sync(); })
{
}

void FileSyncer::NoteWritten(const QString& path, bool isNew)
{
    const std::scoped_lock lock(m_files->lock);
    m_files->written[path] |= isNew;
}

void FileSyncer::Stop()
{
    m_thread.Stop(LongestLastSync);
}

void FileSyncer::Files::Sync()
{
    std::unique_lock locked(lock);
    const std::map<QString, bool> due = std::exchange(written, {});
    locked.unlock();
    for (const auto& [path, isNew] : due) {
        if (!platform::SyncFile(ApplyPathSubstitutions(path), isNew) && HasLostData(platform::LastErrorCode())) {
            AddDeviceMessage(MessageKind::DiskWriteError, path);
        }
    }
}
