#include "features/remote/wire/peer_path.h"

#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"

#include <algorithm>

namespace {

/// The longest path that the system takes.
constexpr qsizetype LongestPath = 4096;

bool IsPlain(const QString& path)
{
    const auto isSpecial = [](QChar letter) { return letter < u' ' || letter == u'*' || letter == u'?'; };
    return path.size() < LongestPath && std::ranges::none_of(path, isSpecial);
}

/// Behind a link ".." leads somewhere else than the text says.
bool GoesUp(const QString& path)
{
    return QString(path).replace(u'\\', u'/').split(u'/').contains(u"..");
}

} // namespace

bool IsAbsolutePeerPath(const QString& path)
{
    return path.startsWith(u'/') || path.startsWith(u"\\\\") ||
           (path.size() > 1 && path[0].isLetter() && path[1] == u':');
}

std::optional<QString> PeerPathBelow(const QString& folder, const QString& name)
{
    if (IsAbsolutePeerPath(name) || GoesUp(name))
        return std::nullopt;
    const QString path = ApplyPathSubstitutions(JoinPath(folder, QString(name).replace(u'\\', u'/')));
    return IsPlain(path) && LiesInFolder(path, folder) ? std::optional(path) : std::nullopt;
}

std::optional<QString> PeerPath(const QString& path)
{
    if (!IsAbsolutePeerPath(path))
        return PeerPathBelow(GetProgramFolders().projects, path);
    return IsPlain(path) ? std::optional(ApplyPathSubstitutions(path)) : std::nullopt;
}

std::optional<QString> PeerProjectPath(const QString& path)
{
    return path.endsWith(u".pro", Qt::CaseInsensitive) ? PeerPath(path) : std::nullopt;
}
