#include "common/files/path_substitutions.h"

#include "common/files/paths.h"
#include "common/strings/string_helpers.h"
#include "platform/path_mapper.h"

#include <mutex>

namespace {

struct SubstitutionTable {
    std::mutex mutex;
    QList<W_FileReplacementInfo> pairs;
};

SubstitutionTable& TheTable()
{
    static SubstitutionTable table;
    return table;
}

/// Most begin with a bracket, which few paths have. The measurement compares a path with each of a long series.
bool MayOccur(const QString& part, const QString& path)
{
    const QChar first = part.isEmpty() ? QChar() : part.front();
    return first.toLower() != first.toUpper() || path.contains(first);
}

/// What "/plant" is called elsewhere may contain it, as "/mnt/plant" does. Only whole names of folders count.
bool IsReplaced(const W_FileReplacementInfo& pair, const QString& path)
{
    if (!pair.to.contains(pair.from, Qt::CaseInsensitive))
        return false;
    const QString folder = WithoutTrailingSeparator(pair.to);
    const qsizetype start = path.indexOf(folder, 0, Qt::CaseInsensitive);
    const qsizetype end = start + folder.size();
    return start >= 0 && (end == path.size() || IsPathSeparator(path[end]));
}

} // namespace

int AddPathSubstitution(const W_FileReplacementInfo& pair, bool clearFirst)
{
    SubstitutionTable& table = TheTable();
    const std::scoped_lock lock(table.mutex);
    if (clearFirst)
        table.pairs.clear();
    table.pairs.append(pair);
    return static_cast<int>(table.pairs.size()) - 1;
}

void ClearPathSubstitutions()
{
    SetPathSubstitutions({});
}

void SetPathSubstitutions(const QList<W_FileReplacementInfo>& pairs)
{
    const std::scoped_lock lock(TheTable().mutex);
    TheTable().pairs = pairs;
}

QString ApplyPathSubstitutions(const QString& path)
{
    QString result = path;
    const std::scoped_lock lock(TheTable().mutex);
    for (const W_FileReplacementInfo& pair : std::as_const(TheTable().pairs)) {
        if (MayOccur(pair.from, result) && !IsReplaced(pair, result))
            ReplaceNoCase(result, pair.from, pair.to);
    }
    return result;
}

QString ToNativePath(const QString& path)
{
    return platform::MapPath(ApplyPathSubstitutions(path));
}
