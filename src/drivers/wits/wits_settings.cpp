#include "drivers/wits/wits_settings.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/system/program_folders.h"
#include "drivers/kit/local_lines.h"
#include "drivers/wits/wits_server.h"

#include <QDir>
#include <QResource>

namespace {

constexpr char CatalogueFile[] = "WITS_ALL_ITEMS.csv";
constexpr char OwnCatalogue[] = ":/data/WITS_ALL_ITEMS.csv";
constexpr int TagLength = 8;

enum CatalogueField {
    Code,
    Description,
    ShortTag,
    Tag,
    Type
};

void ReadItems(LocalLinesReader& reader, int announced, std::vector<WITSItemInfo>& items)
{
    for (int count = reader.LimitCount(announced, 1); count > 0; --count)
        reader.TakeNumbers(items.emplace_back().code);
}

void WriteItems(LocalLinesWriter& writer, const std::vector<WITSItemInfo>& items)
{
    for (const WITSItemInfo& item : items)
        writer.Line("%04d,0", item.code);
}

} // namespace

QString WITSItemInfo::ChannelName() const
{
    return Format("%02d%s", Record(), tag.left(TagLength));
}

std::vector<WITSItemInfo> WITSLoadItemCatalogue()
{
    const QByteArray file = ReadFileToBuffer(QDir(GetProgramFolders().program).filePath(CatalogueFile));
    return WITSParseItemCatalogue(file.isEmpty() ? QResource(OwnCatalogue).uncompressedData() : file);
}

std::vector<WITSItemInfo> WITSParseItemCatalogue(QByteArrayView text)
{
    std::vector<WITSItemInfo> items;
    for (TextCursor cursor(text); !cursor.AtEnd();) {
        const QByteArrayList fields = cursor.TakeLine().split(';');
        if (fields[Code].isEmpty() || fields[Code].front() < '0' || fields[Code].front() > '9')
            continue;
        items.push_back({LeadingInt(fields[Code]), FromCodePage(fields.value(Description)),
                         FromCodePage(fields.value(Tag)), fields.value(Type).isEmpty() ? '\0' : fields[Type].front()});
    }
    return items;
}

const WITSItemInfo* WITSFindItem(const std::vector<WITSItemInfo>& catalogue, int code)
{
    const auto found = std::find_if(catalogue.rbegin(), catalogue.rend(),
                                    [code](const WITSItemInfo& item) { return item.code == code; });
    return found == catalogue.rend() ? nullptr : &*found;
}

void WITSDeviceInfo::UpdateServer()
{
    std::shared_ptr<WITSServer>& server = running.server;
    if (mode == WITSMode::Server && server && server->Port() == port)
        return;
    // Before the new one, which may want the same port.
    server.reset();
    if (mode == WITSMode::Server)
        server = std::make_shared<WITSServer>(port);
}

void WITSDeviceInfo::CompleteItems(const std::vector<WITSItemInfo>& catalogue)
{
    for (std::vector<WITSItemInfo>* const items : {&readItems, &writeItems}) {
        for (WITSItemInfo& item : *items) {
            if (const WITSItemInfo* known = WITSFindItem(catalogue, item.code))
                item = *known;
        }
    }
}

void WITSDeviceInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%d,%d,0,0,0,0", readItems.size(), writeItems.size(), dataTimeout, mode, port);
    WriteItems(writer, readItems);
    WriteItems(writer, writeItems);
    writer.EmptyLines(2);
}

void WITSDeviceInfo::Read(LocalLinesReader& reader)
{
    int readCount = 0;
    int writeCount = 0;
    reader.TakeNumbers(readCount, writeCount, dataTimeout, mode, port);
    mode = mode == WITSMode::Server ? WITSMode::Server : WITSMode::Client;
    dataTimeout = std::max(dataTimeout, 1);
    port = std::clamp(port, 1, LastPort);
    ReadItems(reader, readCount, readItems);
    ReadItems(reader, writeCount, writeItems);
}
