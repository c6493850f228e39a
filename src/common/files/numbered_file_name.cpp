#include "common/files/numbered_file_name.h"

#include "common/files/files.h"
#include "common/files/paths.h"

QString MakeNumberedFileName(const QString& path)
{
    QString free = path;
    for (int number = 2; FileExists(free); ++number)
        free = SetBracketIndex(path, number);
    return free;
}
