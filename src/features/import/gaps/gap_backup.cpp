#include "features/import/gaps/gap_backup.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr char Banner[] = "ZELK FGFMBACKUP\n";

QString BackupPath()
{
    return JoinPath(GetProgramFolders().work, "#fgfmbackup.inf");
}

} // namespace

bool WriteGapBackup(const std::vector<FGFDeviceInfo>& gaps)
{
    QByteArray text = Banner + FormatStored("%d,0,0\n", gaps.size());
    for (const FGFDeviceInfo& gap : gaps) {
        text += FormatStored("%d,%d,%lf,%lf,0,0\n%s\n\n\n", gap.deviceType, gap.specifier, gap.gapStart, gap.gapEnd,
                             BlankControlChars(gap.serialNumber));
    }
    return WriteFileWithCrc(BackupPath(), text, true);
}

std::vector<FGFDeviceInfo> ReadGapBackup()
{
    const QByteArray text = ReadFileToBuffer(BackupPath());
    if (!text.startsWith(Banner) || !VerifyBufferCrc(text, CrcCheck::Strict))
        return {};
    TextCursor lines(text);
    lines.SkipLine();
    std::vector<FGFDeviceInfo> gaps;
    for (int left = LeadingInt(lines.TakeLine()); left > 0 && !lines.AtEnd(); --left) {
        FGFDeviceInfo gap;
        ScanNumbers(lines.TakeLine(), gap.deviceType, gap.specifier, gap.gapStart, gap.gapEnd);
        gap.serialNumber = lines.TakeText();
        lines.SkipLine();
        lines.SkipLine();
        if (FindDevice(gap.deviceType, gap.specifier) >= 0)
            gaps.push_back(gap);
    }
    return gaps;
}
