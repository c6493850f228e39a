#include "platform/native_names.h"

#include "platform/path_mapper.h"

#include <QFile>

#include <dirent.h>

namespace platform {

QByteArray NativeName(const QString& path)
{
    return QFile::encodeName(MapPath(path));
}

QByteArray ParentOf(const QByteArray& nativeName)
{
    return nativeName.left(std::max<qsizetype>(nativeName.lastIndexOf('/'), 1));
}

std::optional<QStringList> ReadFolderNames(const QByteArray& nativeFolder)
{
    DIR* folder = opendir(nativeFolder.constData());
    if (!folder)
        return std::nullopt;
    QStringList names;
    while (const dirent* entry = readdir(folder)) {
        const QString name = QFile::decodeName(entry->d_name);
        if (name != u"." && name != u"..")
            names.append(name);
    }
    closedir(folder);
    return names;
}

} // namespace platform
