#include "common/files/newest_file.h"

#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/prompts.h"

#include <algorithm>

std::optional<QString> FindNewestFileByName(const QString& folder, const QString& pattern, NewestFileChoice choice)
{
    QStringList names;
    if (GetSpecificFiles(names, folder, pattern) == 0)
        return QString();
    for (QString& name : names)
        name = GetFileBaseName(name);
    std::sort(names.begin(), names.end(), std::greater{});
    const int row = choice == NewestFileChoice::ByUser ? RunSelectionWindow(names, {}, 0) : 0;
    return row < 0 ? std::nullopt : std::optional(names[row]);
}
