#include "drivers/opc_da/opc_da_settings.h"

#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "common/strings/string_lists.h"

namespace {

constexpr int FirstVersion = 1;
constexpr int SecondVersion = 7;
/// The first ones that have the part behind them.
constexpr int VersionWithItemTypes = 1;
constexpr int VersionWithOutputs = 6;
constexpr int VersionWithOutputTypes = 7;

} // namespace

QStringList ItemIdsOf(const OPCChannels& items)
{
    QStringList ids;
    for (const OPCChannelInfo& item : items)
        ids += item.itemId;
    return ids;
}

void OPCDeviceSettings::Read(LocalLinesReader& reader)
{
    access.serverName = reader.TakeHexText();
    access.classId = HexToBytes(reader.TakeLine()).leftJustified(access.classId.size(), '\0', true);
    int readCount = 0;
    int version = 0;
    reader.TakeNumbers(readCount, version);
    const bool hasItemTypes = version >= VersionWithItemTypes;
    if (hasItemTypes) {
        scriptFile = reader.TakeText();
        reader.SkipLine();
    }
    for (int left = reader.LimitCount(readCount, hasItemTypes ? 2 : 1); left > 0; --left) {
        OPCChannelInfo& item = readItems.emplace_back();
        item.itemId = reader.TakeHexText();
        if (hasItemTypes)
            reader.TakeNumbers(item.dataType, item.trigger);
    }

    int writeCount = 0;
    auto flags = access.flags.Raw();
    version = 0;
    reader.TakeNumbers(version, writeCount, access.restartDelay, flags);
    if (version < VersionWithOutputs) {
        access.restartDelay = OPCServerAccess().restartDelay;
        return;
    }
    access.flags = Flags<OPCServerFlag>::FromRaw(flags);
    const bool hasOutputTypes = version >= VersionWithOutputTypes;
    for (int left = reader.LimitCount(writeCount, hasOutputTypes ? 2 : 1); left > 0; --left) {
        OPCChannelInfo& item = writeItems.emplace_back();
        item.itemId = reader.TakeHexText();
        if (hasOutputTypes)
            reader.TakeNumbers(item.dataType);
    }
    invalidData.ReadInputs(reader);
    invalidData.ReadOutputs(reader);
    if (access.flags.Has(OPCServerFlag::Remote))
        access.remoteComputer = reader.TakeHexText();
}

void OPCDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.HexLine(access.serverName);
    writer.Raw(BytesToHex(access.classId) + "\r\n");
    writer.Line("%d,%d,0,0", static_cast<int>(readItems.size()), FirstVersion);
    writer.TextLine(scriptFile);
    writer.EmptyLines(1);
    for (const OPCChannelInfo& item : readItems) {
        writer.HexLine(item.itemId);
        writer.Raw(FormatBytes("%d,%d,0,0\n", item.dataType, item.trigger));
    }
    writer.Line("%d,%d,%1.1lf,%d,0,0,0", SecondVersion, static_cast<int>(writeItems.size()), access.restartDelay,
                access.flags.Raw());
    for (const OPCChannelInfo& item : writeItems) {
        writer.HexLine(item.itemId);
        writer.Raw(FormatBytes("%d,0,0\n", item.dataType));
    }
    invalidData.WriteInputs(writer);
    invalidData.WriteOutputs(writer);
    if (access.flags.Has(OPCServerFlag::Remote))
        writer.HexLine(access.remoteComputer);
}

QByteArray FormatItemLine(const OPCChannelInfo& item)
{
    return FormatStored("%s;%d", item.itemId, item.dataType);
}

OPCChannels ParseItemLines(QByteArrayView text)
{
    OPCChannels items;
    for (TextCursor cursor(text); !cursor.AtEnd();) {
        const QStringList fields = SplitString(cursor.TakeText(), ';', true);
        if (const QString itemId = fields.value(0); !itemId.isEmpty())
            items.push_back({.itemId = itemId, .dataType = LeadingInt(fields.value(1))});
    }
    return items;
}
