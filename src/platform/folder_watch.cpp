#include "platform/folder_watch.h"

#include "platform/mounted_drives.h"
#include "platform/native_names.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <sys/inotify.h>
#include <unistd.h>

namespace platform {

FolderWatch::FolderWatch() : m_descriptor(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {}

FolderWatch::~FolderWatch()
{
    if (m_descriptor >= 0)
        close(m_descriptor);
}

void FolderWatch::Watch(const QString& folder, bool withSubfolders)
{
    if (FindDrive(folder))
        return;
    const QByteArray name = NativeName(folder);
    WatchOne(name);
    if (!withSubfolders)
        return;
    using Iterator = std::filesystem::recursive_directory_iterator;
    std::error_code error;
    for (Iterator entry(name.constData(), std::filesystem::directory_options::skip_permission_denied, error);
         !error && entry != Iterator(); entry.increment(error)) {
        std::error_code ignored;
        if (entry->is_directory(ignored) && !entry->is_symlink(ignored))
            WatchOne(entry->path().c_str());
    }
}

void FolderWatch::WatchOne(const QByteArray& folder)
{
    const int watch =
        inotify_add_watch(m_descriptor, folder.constData(), IN_OPEN | IN_MODIFY | IN_CLOSE | IN_MOVE | IN_DELETE);
    if (watch >= 0)
        m_folders[watch] = folder;
}

void FolderWatch::Update()
{
    std::array<char, 64 * 1024> events;
    for (ssize_t size = 0; (size = read(m_descriptor, events.data(), events.size())) > 0;) {
        for (const char* at = events.data(); at < events.data() + size;) {
            inotify_event event;
            std::memcpy(&event, at, sizeof(event));
            const QByteArray path = m_folders.value(event.wd) + '/' + (event.len > 0 ? at + sizeof(event) : "");
            at += sizeof(event) + event.len;
            if (event.mask & IN_Q_OVERFLOW)
                m_files.clear();
            else if (event.mask & IN_IGNORED)
                m_folders.remove(event.wd);
            else if (event.mask & (IN_MOVED_FROM | IN_DELETE))
                m_files.remove(path);
            else
                Note(event.mask, m_files[path]);
        }
    }
}

void FolderWatch::Note(std::uint32_t event, WatchedFile& file)
{
    if (event & IN_OPEN)
        ++file.openings;
    if (event & IN_CLOSE)
        file.openings = std::max(file.openings - 1, 0);
    if (event & IN_CLOSE_WRITE)
        file.activity = Activity::Closed;
    if (event & IN_MOVED_TO)
        file.activity = Activity::MovedIn;
    // Setting the time of a closed file counts as one too.
    if (event & IN_MODIFY && (file.activity != Activity::Closed || file.openings > 0))
        file.activity = Activity::Written;
}

FolderWatch::Activity FolderWatch::LastActivity(const QString& path) const
{
    return FindDrive(path) ? Activity::Unseen : m_files.value(NativeName(path)).activity;
}

} // namespace platform
