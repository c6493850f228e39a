#include "toolkit/dialogs/qt_drive_guard.h"

#include "common/files/lost_drives.h"
#include "platform/drive.h"
#include "platform/mounted_drives.h"

#include <private/qabstractfileengine_p.h>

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

class Handler : public QAbstractFileEngineHandler {
public:
    QAbstractFileEngine* create(const QString& path) const override
    {
        platform::Drive* const drive = platform::FindDrive(path);
        if (!drive || IsAnswering(path))
            return nullptr; // Qt goes on by itself.
        // Qt may hold a lock here that an event would need, so the windows are not painted meanwhile.
        return drive->Await() ? nullptr : new MissingFile(path);
    }
};

} // namespace

QtDriveGuard::QtDriveGuard() : m_handler(std::make_unique<Handler>()) {}
QtDriveGuard::~QtDriveGuard() = default;
