#include "common/files/containment.h"

#include "common/files/path_substitutions.h"
#include "common/files/paths.h"

#include <QDir>

#include <algorithm>

bool LiesInFolder(const QString& path, const QString& folder)
{
    const auto isSpecial = [](QChar letter) { return letter < u' ' || letter == u'*' || letter == u'?'; };
    if (folder.isEmpty() || std::ranges::any_of(path, isSpecial))
        return false;
    const auto resolved = [](const QString& stored) {
        return WithTrailingSeparator(QDir::cleanPath(ToNativePath(stored)));
    };
    return resolved(path).startsWith(resolved(folder));
}
