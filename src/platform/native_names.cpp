#include "platform/native_names.h"

#include "platform/drive.h"
#include "platform/path_mapper.h"

#include <QFile>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

namespace platform {

QByteArray NativeName(const QString& path)
{
    return QFile::encodeName(MapPath(path));
}

QByteArray ParentOf(const QByteArray& nativeName)
{
    return nativeName.left(std::max<qsizetype>(nativeName.lastIndexOf('/'), 1));
}

void SyncFolder(const QByteArray& nativeFolder)
{
    // A server has the name once it has answered.
    if (Drive::BeingCalled())
        return;
    const int descriptor = open(nativeFolder.constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor >= 0) {
        fsync(descriptor);
        close(descriptor);
    }
}

std::optional<QStringList> ReadFolderNames(const QByteArray& nativeFolder, QSet<QString>* notFiles)
{
    DIR* folder = opendir(nativeFolder.constData());
    if (!folder)
        return std::nullopt;
    QStringList names;
    while (const dirent* entry = readdir(folder)) {
        const QString name = QFile::decodeName(entry->d_name);
        if (name == u"." || name == u"..")
            continue;
        names.append(name);
        if (notFiles && entry->d_type != DT_REG)
            notFiles->insert(name);
    }
    closedir(folder);
    return names;
}

} // namespace platform
