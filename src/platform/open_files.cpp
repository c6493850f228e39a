#include "platform/open_files.h"

#include "platform/drive_calls.h"
#include "platform/native_names.h"

#include <algorithm>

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

} // namespace

WrittenFiles::WrittenFiles()
{
    ForEachEntry("/proc", [this](const fs::path& process) {
        const char first = process.filename().c_str()[0];
        if (first < '0' || first > '9')
            return;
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

} // namespace platform
