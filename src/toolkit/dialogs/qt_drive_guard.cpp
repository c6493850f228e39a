#include "toolkit/dialogs/qt_drive_guard.h"

#include "common/files/lost_drives.h"
#include "platform/drive.h"
#include "platform/mounted_drives.h"

#include <private/qabstractfileengine_p.h>

#include <algorithm>
#include <mutex>
#include <set>

namespace {

class MissingFile : public QAbstractFileEngine {
public:
    explicit MissingFile(QString path) : m_path(std::move(path)) {}

    QString fileName(FileName part) const override
    {
        const qsizetype nameStart = m_path.lastIndexOf(u'/') + 1;
        switch (part) {
        case DefaultName:
        case AbsoluteName:
            return m_path;
        case BaseName:
            return m_path.sliced(nameStart);
        case PathName:
        case AbsolutePathName:
            return m_path.first(std::max<qsizetype>(nameStart - 1, 0));
        default:
            return {};
        }
    }
    bool isRelativePath() const override { return !m_path.startsWith(u'/'); }
    bool caseSensitive() const override { return true; }

private:
    const QString m_path;
};

} // namespace

class QtDriveGuard::Handler : public QAbstractFileEngineHandler {
public:
    QAbstractFileEngine* create(const QString& path) const override
    {
        platform::Drive* const drive = platform::FindDrive(path);
        if (!drive)
            return nullptr; // Qt goes on by itself.
        {
            const std::scoped_lock lock(m_lock);
            m_drives.insert(drive);
        }
        // Qt may hold a lock here that an event would need, so the windows are not painted meanwhile.
        return IsAnswering(path) || drive->Await() ? nullptr : new MissingFile(path);
    }

    std::set<platform::Drive*> Drives() const
    {
        const std::scoped_lock lock(m_lock);
        return m_drives;
    }

private:
    mutable std::mutex m_lock;
    mutable std::set<platform::Drive*> m_drives;
};

/// Qt adds none while another waits for a drive, so a second guard shares that of the first.
QtDriveGuard::QtDriveGuard()
{
    static std::weak_ptr<Handler> latest;
    m_handler = latest.lock();
    if (!m_handler)
        latest = m_handler = std::make_shared<Handler>();
}

QtDriveGuard::~QtDriveGuard() = default;

bool QtDriveGuard::HasLateDrive() const
{
    return std::ranges::any_of(m_handler->Drives(),
                               [](platform::Drive* drive) { return drive->IsLate() || drive->IsSilent(); });
}
