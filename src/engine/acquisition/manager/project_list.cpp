#include "engine/acquisition/manager/project_list.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr char Magic[] = "#ZELK PROJECTLIST FILE";
/// Bounds what a damaged count can add to the entries that are there.
constexpr int MaxMissingEntries = 100;

} // namespace

bool ProjectList::Load(const QString& path)
{
    file = path;
    QByteArray content = ReadFileToBuffer(path);
    if (!VerifyBufferCrc(content, CrcCheck::Full) && !IsMasterControlOn())
        return false;
    StripCrcTrailerFromBuffer(content);
    TextCursor cursor(content);
    if (!cursor.StartsWith(Magic))
        return false;

    cursor.SkipLine();
    int version = 0;
    int count = 0;
    ScanNumbers(cursor.TakeLine(), version, count);

    entries.clear();
    int flag = 0;
    for (int missing = 0; std::ssize(entries) < count && missing < MaxMissingEntries;) {
        missing += cursor.AtEnd() ? 1 : 0;
        ScanNumbers(cursor.TakeLine(), flag);
        entries.push_back({cursor.TakeText(), flag});
    }
    return true;
}

bool ProjectList::Save() const
{
    QByteArray content = FormatStored("%s\n1,%d,0,0,0\n", Magic, entries.size());
    for (const ProjectListInfo& entry : entries)
        content += FormatStored("%d,0,0\n%s\n", entry.flag, entry.path);
    return WriteFileWithCrc(file, content, true);
}
