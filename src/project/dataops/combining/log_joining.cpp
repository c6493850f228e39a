#include "project/dataops/combining/log_joining.h"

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
    return entries->isEmpty() || AppendToCrcFile(target, *entries);
}
