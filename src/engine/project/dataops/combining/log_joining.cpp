#include "engine/project/dataops/combining/log_joining.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"

bool AppendEventLogFile(const QString& target, const QString& source)
{
    if (!FileExists(source))
        return true;
    auto entries = ReadWholeFile(source);
    if (!entries)
        return false;
    StripCrcTrailerFromBuffer(*entries);
    // An interrupted run may have brought the first of them already.
    QByteArray present = ReadFileToBuffer(target);
    StripCrcTrailerFromBuffer(present);
    const qsizetype first = present.lastIndexOf(entries->left(entries->indexOf('\n') + 1));
    if (first >= 0 && entries->startsWith(present.sliced(first)))
        entries->remove(0, present.size() - first);
    return entries->isEmpty() || AppendToCrcFile(target, *entries);
}
