#include "engine/devices/config/device_gap_file.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "engine/devices/table/device_gaps.h"
#include "engine/devices/table/device_table.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr char Banner[] = "ZELK DEVICEGAPS\n";

struct LeftGap {
    DeviceId device;
    TimeRange range;
};

struct GapFile {
    std::mutex mutex;
    std::vector<LeftGap> left;
    QByteArray text; ///< as last written
    bool isFinal = false;
};

GapFile& TheGapFile()
{
    static GapFile file;
    return file;
}

QString FilePath()
{
    return JoinPath(GetProgramFolders().work, "#devicegaps.inf");
}

QByteArray FormatGap(const DeviceId& device, TimeRange range)
{
    return FormatStored("%d,%d,%lf,%lf\n", device.type, device.specifier, range.first, range.last);
}

void SaveUnderLock(GapFile& file)
{
    QByteArrayList lines;
    for (const LeftGap& gap : file.left)
        lines += FormatGap(gap.device, gap.range);
    for (const DeviceGapInfo& gap : QueuedDeviceGaps())
        lines += FormatGap(GetDevice(gap.deviceIndex).Id(), {gap.start, gap.end});
    // The queue is in the order of the next attempts, which changes with each.
    std::ranges::sort(lines);
    const QByteArray text = lines.join();
    if (file.isFinal || text == file.text)
        return;
    file.text = text;
    if (text.isEmpty())
        RemoveFile(FilePath());
    else if (!WriteFileWithCrc(FilePath(), Banner + text, true))
        WriteLogLine("Cannot write " + FilePath());
}

} // namespace

void LoadDeviceGaps()
{
    GapFile& file = TheGapFile();
    const std::scoped_lock lock(file.mutex);
    file.left.clear();
    file.isFinal = false;
    QByteArray text = ReadFileToBuffer(FilePath());
    if (!text.startsWith(Banner) || !VerifyBufferCrc(text, CrcCheck::Strict))
        return;
    StripCrcTrailerFromBuffer(text);
    file.text = text.sliced(qstrlen(Banner));
    for (TextCursor lines(file.text); !lines.AtEnd();) {
        LeftGap gap;
        ScanNumbers(lines.TakeLine(), gap.device.type, gap.device.specifier, gap.range.first, gap.range.last);
        if (FindDevice(gap.device.type, gap.device.specifier) >= 0)
            file.left.push_back(gap);
    }
}

bool HasLeftDeviceGaps(int deviceIndex)
{
    GapFile& file = TheGapFile();
    const std::scoped_lock lock(file.mutex);
    return std::ranges::count(file.left, GetDevice(deviceIndex).Id(), &LeftGap::device) > 0;
}

std::vector<TimeRange> TakeLeftDeviceGaps(int deviceIndex)
{
    GapFile& file = TheGapFile();
    const std::scoped_lock lock(file.mutex);
    std::vector<TimeRange> ranges;
    std::erase_if(file.left, [&](const LeftGap& gap) {
        const bool isOwn = gap.device == GetDevice(deviceIndex).Id();
        if (isOwn)
            ranges.push_back(gap.range);
        return isOwn;
    });
    return ranges;
}

void SaveDeviceGaps()
{
    GapFile& file = TheGapFile();
    const std::scoped_lock lock(file.mutex);
    SaveUnderLock(file);
}

void KeepDeviceGapsForNextStart()
{
    GapFile& file = TheGapFile();
    const std::scoped_lock lock(file.mutex);
    SaveUnderLock(file);
    file.isFinal = true;
}
