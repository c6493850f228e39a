#include "drivers/dx/dx_memory.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/recorder/transfer_blocks.h"
#include "drivers/kit/texts.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int LongestLine = 200;
constexpr int MostLines = 100'000;
constexpr int MostFolders = 10'000;

// A directory line of the large models.
constexpr int NameColumn = 29;
constexpr int LongestName = 48;
// A directory line of the others.
constexpr int ShortNameLength = 8;
constexpr int ExtensionColumn = 9;

constexpr QByteArrayView FolderMark = "<DIR>";
constexpr char DisplayDirectory[] = "MI DIR,DISPLAY";
constexpr char DisplayRequest[] = "MI GET,DISPLAY";

struct FileTypes {
    QByteArrayList display;
    QByteArrayList event;
};

/// How names of the model's files end.
FileTypes FileTypesOf(DeviceType type)
{
    if (IsLargeDX(type))
        return {{".DAD", ".DSD"}, {".DAE", ".DSE"}};
    if (IsDXP(type))
        return {{"DBD"}, {"DBE"}};
    if (IsCX(type))
        return {{"CDS"}, {"CEV"}};
    return {{"DDS"}, {"DEV"}};
}

QByteArray TrimmedEnd(QByteArray text)
{
    while (text.endsWith(' '))
        text.chop(1);
    return text;
}

/// The name of a folder on the card, which may stand in two columns.
QByteArray FolderNameOf(const QByteArray& line, bool large)
{
    const qsizetype mark = line.indexOf(FolderMark);
    const QByteArray name = TrimmedEnd(large ? line.mid(mark + FolderMark.size() + 1) : line.first(mark));
    if (name.size() <= ShortNameLength)
        return name;
    return TrimmedEnd(name.first(ShortNameLength)) + '.' + name.mid(ExtensionColumn);
}

/// Those files of a folder on the card whose names end so.
std::vector<MemoryFile> FilesOfType(const QByteArray& folder, const QByteArrayList& lines, const QByteArrayList& types,
                                    bool large)
{
    std::vector<MemoryFile> files;
    for (const QByteArray& line : lines) {
        const auto isOfType = [&line](const QByteArray& type) { return line.contains(type); };
        if (std::ranges::none_of(types, isOfType))
            continue;
        const QByteArray name =
            large ? line : TrimmedEnd(line.first(std::min<qsizetype>(ShortNameLength, line.size())));
        const QByteArray extension = large ? QByteArray() : '.' + types.front();
        const QByteArray path = (large ? "/DRV0/" : "/") + folder + '/' + name + extension;
        files.push_back({FromCodePage(name), FromCodePage(extension), "ME GET," + path, "ME NEXT"});
    }
    return files;
}

} // namespace

DXMemory::DXMemory(int index) : m_index(index), m_type(GetDevice(index).type), m_large(IsLargeDX(m_type)) {}

bool DXMemory::CheckOutput() const
{
    const RecorderReply reply = AskRecorder(m_index, "XO?");
    if (!reply.IsList())
        return reply.kind != RecorderReply::Kind::None;
    const QByteArray output = reply.FirstLine().toUpper();
    const bool isOther = (IsSerialDevice(m_index) && output.contains("ETHERNET")) ||
                         (GetInterfaceType(m_index) == InterfaceType::ETHERNET && output.contains("SERIAL"));
    if (isOther)
        ServiceMessage(text::DXWrongMemoryOutput);
    return !isOther;
}

std::optional<std::vector<MemoryFolder>> DXMemory::List(BusyWindow& window)
{
    m_window = &window;
    std::vector<MemoryFolder> memories;
    if (!IsDXP(m_type)) {
        std::optional<MemoryFolder> internal = ListInternal();
        if (!internal)
            return std::nullopt;
        memories.push_back(std::move(*internal));
    }
    if (std::optional<MemoryFolder> card = ListCard())
        memories.push_back(std::move(*card));
    return memories;
}

std::optional<QByteArrayList> DXMemory::ReadDirectory(const QByteArray& command)
{
    FlushDeviceInput(m_index);
    StringToDevice(m_index, command + "\r\n");
    QByteArrayList lines;
    m_refusal.clear();
    for (int count = 0; count < MostLines; ++count) {
        const std::optional<QByteArray> line = StringFromDevice(m_index, LongestLine);
        PumpOneMessage();
        if (!line)
            return std::nullopt;
        const QByteArray text = line->split('\r').front().split('\n').front();
        if (count == 0 && text != "EA") {
            m_refusal = text;
            return std::nullopt;
        }
        if (text.startsWith("EN"))
            return lines;
        if (count > 0)
            lines += text;
    }
    return std::nullopt;
}

bool DXMemory::DXReceiveDir(const QByteArray& command, InternalKind kind, MemoryFolder& folder)
{
    std::optional<QByteArrayList> lines = ReadDirectory(command);
    if (!lines && m_large && m_refusal.startsWith("E1 214"))
        return true;
    if (!lines) {
        if (!m_refusal.isEmpty())
            ServiceMessageText(FromCodePage(m_refusal));
        return false;
    }
    if (!m_large && !lines->isEmpty())
        lines->removeFirst(); // the headings
    for (const QByteArray& line : *lines) {
        if (line.size() < 2 || !IsAsciiDigit(line[0]) || !IsAsciiDigit(line[1]))
            break;
        if (m_large) {
            const QByteArray name = TrimmedEnd(line.mid(NameColumn, LongestName));
            folder.files.push_back({FromCodePage(name), {}, "ME GET,/MEM0/DATA/" + name, "ME NEXT"});
        } else {
            NumberScanner scanner(line);
            int number = 0;
            scanner.Read(number);
            scanner.SkipWhiteSpace();
            const QString name = FromCodePage(scanner.Rest().toByteArray().split(' ').front());
            const bool cx = IsCX(m_type);
            if (kind == InternalKind::Display)
                folder.files.push_back(
                    {name, cx ? ".CDS" : ".DDS", FormatBytes("%s,%d,FILE", DisplayRequest, number), "MI NEXT"});
            else if (kind == InternalKind::Event)
                folder.files.push_back(
                    {name, cx ? ".CEV" : ".DEV", FormatBytes("MI GET,EVENT,%d,FILE", number), "MI NEXT"});
            else
                folder.files.push_back({name, ".DTG", FormatBytes("MO GET,TLOG,%d", number), "MO NEXT"});
        }
        m_window->Update(0, Format("%s: %d", text::DXInternalFiles, ++m_internalFiles));
    }
    return true;
}

std::optional<MemoryFolder> DXMemory::ListInternal()
{
    using enum InternalKind;
    MemoryFolder display{LoadResourceText(text::DXDisplayFiles)};
    MemoryFolder events{LoadResourceText(text::DXEventFiles)};
    MemoryFolder logs{LoadResourceText(text::DXTLogFiles)};
    const bool listed = m_large ? DXReceiveDir("ME DIR,/MEM0/DATA/*.DAD", Display, display) &&
                                      DXReceiveDir("ME DIR,/MEM0/DATA/*.DSD", Display, display) &&
                                      DXReceiveDir("ME DIR,/MEM0/DATA/*.DAE", Event, events) &&
                                      DXReceiveDir("ME DIR,/MEM0/DATA/*.DSE", Event, events)
                                : DXReceiveDir(DisplayDirectory, Display, display) &&
                                      DXReceiveDir("MI DIR,EVENT", Event, events) &&
                                      DXReceiveDir("MO DIR,TLOG", TLog, logs);
    if (!listed)
        return std::nullopt;
    MemoryFolder memory{LoadResourceText(text::InternalMemory), {std::move(display), std::move(events)}};
    if (!m_large)
        memory.folders.push_back(std::move(logs));
    return memory;
}

std::optional<MemoryFolder> DXMemory::ListCard()
{
    const QByteArray root = m_large ? "/DRV0/" : "/";
    const std::optional<QByteArrayList> entries = ReadDirectory("ME DIR," + root);
    if (!entries) {
        if (!m_refusal.isEmpty() && !m_refusal.startsWith("E1 214"))
            ServiceMessageText(FromCodePage(m_refusal));
        return std::nullopt;
    }
    const FileTypes types = FileTypesOf(m_type);
    MemoryFolder display{LoadResourceText(text::DXDisplayFiles)};
    MemoryFolder events{LoadResourceText(text::DXEventFiles)};
    MemoryFolder logs{LoadResourceText(text::DXTLogFiles)};
    int folders = 0;
    for (const QByteArray& entry : *entries) {
        if (!entry.contains(FolderMark) || ++folders > MostFolders)
            continue;
        const QByteArray name = FolderNameOf(entry, m_large);
        std::optional<QByteArrayList> lines = ReadDirectory("ME DIR," + root + name + "/*.*");
        if (!lines && m_refusal.isEmpty())
            break;
        QByteArrayList files;
        for (const QByteArray& line : lines.value_or(QByteArrayList())) {
            if (line.startsWith('.') || line.contains("Kbyte free"))
                continue;
            files += m_large ? TrimmedEnd(line.mid(NameColumn, LongestName)) : line;
            m_window->Update(0, Format("%s: %d", text::DXExternalFiles, ++m_cardFiles));
        }
        const auto add = [&](MemoryFolder& parent, const QByteArrayList& endings) {
            parent.folders.push_back({FromCodePage(name), {}, FilesOfType(name, files, endings, m_large)});
        };
        add(display, types.display);
        add(events, types.event);
        add(logs, {"DTG"});
    }
    if (folders == 0)
        return std::nullopt;
    MemoryFolder card{LoadResourceText(text::DXExternalMemory), {std::move(display), std::move(events)}, {}, true};
    if (!m_large)
        card.folders.push_back(std::move(logs));
    return card;
}

FileTransfer DXMemory::DXReceiveFile(const MemoryFile& file, const QString& localPath)
{
    // The numbers of display files hold from one listing to the next.
    if (file.request.startsWith(DisplayRequest) && !std::exchange(m_displayListed, true))
        ReadDirectory(DisplayDirectory);
    return ReceiveRecorderFile(m_index, file.request, file.next, localPath);
}
