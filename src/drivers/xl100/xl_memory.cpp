#include "drivers/xl100/xl_memory.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/texts.h"
#include "drivers/xl100/texts.h"

namespace {

constexpr int LongestLine = 300;
constexpr qsizetype LinesPerBlock = 100;
constexpr int MostBlocks = 1000;
constexpr QByteArrayView FreeSpace = "KByte free";
constexpr char ListMayBeShort[] = "The logger has stopped answering. The list may lack files.";

struct Medium {
    const char* folder;
    Text title;
    bool isCard;
};

constexpr std::array Media{Medium{"INTERNALMEMORY", text::InternalMemory, false},
                           Medium{"CFCARD", text::XLCFCard, true}, Medium{"SDCARD", text::XLSDCard, true}};

/// The lines up to "EN". An "EA" may open them.
std::optional<QByteArrayList> ReadBlock(int index, QByteArray& refusal)
{
    QByteArrayList lines;
    while (lines.size() <= LinesPerBlock * 2) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        PumpOneMessage();
        if (!line || line->isEmpty())
            return std::nullopt;
        const QByteArray text = line->split('\r').front().split('\n').front();
        if (text == "EN")
            return lines;
        if (lines.isEmpty() && text.startsWith("E1")) {
            refusal = text;
            return std::nullopt;
        }
        if (text != "EA")
            lines += text;
    }
    return std::nullopt;
}

/// Of the logger's own choosing, so that it could lead elsewhere.
bool IsPlainName(const QByteArray& name)
{
    return !name.isEmpty() && name != "." && !name.contains("..") && !name.contains('/') && !name.contains('\\');
}

bool XLReceiveDir(int index, const Medium& medium, BusyWindow& window, int& count, MemoryFolder& folder)
{
    QByteArray refusal;
    FlushDeviceInput(index);
    StringToDevice(index, FormatBytes("ME DIR,/%s/*.DLO\r\n", medium.folder));
    std::optional<QByteArrayList> lines = ReadBlock(index, refusal);
    if (!lines) {
        const bool isAbsent = refusal.startsWith("E1 210") || refusal.startsWith("E1 214");
        if (!isAbsent && !refusal.isEmpty())
            ServiceMessageText(FromCodePage(refusal));
        return isAbsent;
    }
    folder = {.name = LoadResourceText(medium.title), .isCard = medium.isCard};
    for (int block = 0; lines && block < MostBlocks; ++block) {
        lines->removeIf([](const QByteArray& line) { return line.contains(FreeSpace); });
        for (const QByteArray& line : *lines) {
            const QByteArray name = line.split(' ').front();
            if (!IsPlainName(name)) {
                WriteTrace("XLReceiveDir", FromCodePage(line));
                continue;
            }
            folder.files.push_back({.name = FromCodePage(name),
                                    .request = FormatBytes("ME GET,/%s/%s", medium.folder, name),
                                    .next = "ME NEXT",
                                    .label = FromCodePage(line)});
            window.Update(0, Format("%s: %d", medium.title, ++count));
        }
        if (lines->size() < LinesPerBlock)
            break;
        StringToDevice(index, "ME NEXT\r\n");
        lines = ReadBlock(index, refusal);
        if (!lines && refusal.isEmpty())
            ServiceMessageText(Format("%s: %s", medium.title, ListMayBeShort));
    }
    return true;
}

} // namespace

std::optional<std::vector<MemoryFolder>> ListXLMemory(int index, BusyWindow& window)
{
    if (AskRecorder(index, "XO?").kind == RecorderReply::Kind::None)
        return std::nullopt;
    std::vector<MemoryFolder> memories;
    int count = 0;
    for (const Medium& medium : Media) {
        MemoryFolder folder;
        if (!XLReceiveDir(index, medium, window, count, folder))
            return std::nullopt;
        if (!folder.name.isEmpty())
            memories.push_back(std::move(folder));
    }
    return memories;
}
