#include "engine/project/daf/daf_file.h"

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "engine/project/daf/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"

#include <algorithm>

namespace {

constexpr char Identification[] = "ZELK DAF";
constexpr int VersionWithPercentFlags = 2;
constexpr int VersionWithLayout = 3;
constexpr int VersionWithReferenceMode = 4;
constexpr int CurrentVersion = 4;
constexpr int ChannelRecordSize = 12;

/// Text lines with binary fields between them.
class DAFReader {
public:
    explicit DAFReader(QByteArrayView bytes) : m_rest(bytes) {}

    QByteArrayView Line()
    {
        const qsizetype length = m_rest.indexOf('\n');
        const QByteArrayView line = Bytes(length);
        Bytes(1);
        return line.endsWith('\r') ? line.chopped(1) : line;
    }
    QByteArrayView Bytes(qsizetype count)
    {
        m_ok = m_ok && count >= 0 && count <= m_rest.size();
        if (!m_ok)
            return {};
        const QByteArrayView bytes = m_rest.first(count);
        m_rest = m_rest.sliced(count);
        return bytes;
    }
    bool IsOk() const { return m_ok; }

private:
    QByteArrayView m_rest;
    bool m_ok = true;
};

DAFInfo* FindEntry(CProject& project, int index)
{
    std::vector<DAFInfo>& entries = project.settings.dynamicAlarmFiles;
    return index >= 0 && index < std::ssize(entries) && IsValidDAFName(entries[index].name) ? &entries[index] : nullptr;
}

std::vector<int> CheckedChannels(const DAFInfo& entry, int channelCount)
{
    std::vector<int> positions;
    for (int position = 0; position < channelCount; ++position) {
        const auto checks = [position](const DAFZoneInfo& zone) {
            return position < std::ssize(zone.channels) && zone.channels[position].checked;
        };
        if (std::ranges::any_of(entry.zones, checks))
            positions.push_back(position);
    }
    return positions;
}

void WriteZone(ByteWriter& writer, const DAFZoneInfo& zone)
{
    writer.PutBytes(FormatBytes("%lf,%lf,%d\r\n", zone.start, zone.end, static_cast<int>(zone.channels.size())));
    for (const DAFChannelInfo& channel : zone.channels) {
        writer.Put<std::int32_t>(channel.checked);
        writer.Put<float>(channel.lowOffset);
        writer.Put<float>(channel.highOffset);
    }
    for (const DAFChannelInfo& channel : zone.channels)
        writer.PutBytes(FormatBytes("%ld,0,0,0,0,0\r\n", channel.percent.Raw()));
}

QByteArray FormatEntry(const DAFInfo& entry)
{
    ByteWriter writer;
    writer.PutBytes(FormatStored("%s\r\nV%d\r\n%s\r\n\r\n\r\n", Identification, CurrentVersion, entry.layoutName));
    writer.PutBytes(
        FormatBytes("%d,0,0,0,0,0\r\n%d\r\n", int{entry.twoReferenceCurves}, static_cast<int>(entry.zones.size())));
    for (const DAFZoneInfo& zone : entry.zones)
        WriteZone(writer, zone);
    writer.Put(static_cast<std::int32_t>(entry.checkedChannels.size()));
    for (const int position : entry.checkedChannels)
        writer.Put(static_cast<std::uint16_t>(position));
    return writer.Bytes();
}

DAFZoneInfo ReadZone(DAFReader& reader, int version)
{
    DAFZoneInfo zone;
    int count = -1;
    ScanNumbers(reader.Line(), zone.start, zone.end, count);
    ByteReader records(reader.Bytes(qsizetype{count} * ChannelRecordSize));
    while (records.Remaining() > 0) {
        DAFChannelInfo& channel = zone.channels.emplace_back();
        channel.checked = records.Get<std::int32_t>() != 0;
        channel.lowOffset = records.Get<float>();
        channel.highOffset = records.Get<float>();
        if (version >= VersionWithPercentFlags)
            channel.percent = Flags<DAFPercent>::FromRaw(static_cast<std::uint32_t>(LeadingInt(reader.Line())));
    }
    return zone;
}

bool ReadEntry(DAFReader& reader, DAFInfo& entry)
{
    const QByteArrayView versionLine = reader.Line();
    const int version = versionLine.startsWith('V') ? LeadingInt(versionLine.sliced(1)) : 1;
    if (version >= VersionWithLayout) {
        entry.layoutName = FromStoredText(reader.Line());
        reader.Line();
        reader.Line();
    }
    if (version >= VersionWithReferenceMode)
        entry.twoReferenceCurves = LeadingInt(reader.Line()) != 0;
    for (int zones = LeadingInt(reader.Line()); zones > 0 && reader.IsOk(); --zones)
        entry.zones.push_back(ReadZone(reader, version));

    const qsizetype count = ByteReader(reader.Bytes(sizeof(std::int32_t))).Get<std::int32_t>();
    ByteReader positions(reader.Bytes(count * qsizetype{sizeof(std::uint16_t)}));
    entry.checkedChannels.clear();
    while (positions.Remaining() > 0)
        entry.checkedChannels.push_back(positions.Get<std::uint16_t>());
    return reader.IsOk();
}

} // namespace

bool IsValidDAFName(const QString& name)
{
    return std::ranges::none_of(name, IsPathSeparator);
}

bool WriteDAFFile(const QString& path, DAFInfo& entry, int channelCount)
{
    entry.checkedChannels = CheckedChannels(entry, channelCount);
    return WriteWholeFile(path, FormatEntry(entry));
}

bool ReadDAFFile(const QString& path, DAFInfo& entry)
{
    const QByteArray content = ReadWholeFile(path).value_or(QByteArray());
    DAFReader reader(content);
    entry.zones.clear();
    return reader.Line().startsWith(Identification) && ReadEntry(reader, entry);
}

bool SaveDAF(CProject& project, int index)
{
    DAFInfo* entry = FindEntry(project, index);
    if (entry && WriteDAFFile(MakeDAFFileName(project, entry->name), *entry, project.channels.Count()))
        return true;
    WriteLogLine("CProject::SaveDAF");
    return false;
}

bool LoadDAF(CProject& project, int index)
{
    DAFInfo* entry = FindEntry(project, index);
    const auto content = entry ? ReadWholeFile(MakeDAFFileName(project, entry->name)) : std::nullopt;
    if (entry)
        entry->zones.clear();
    if (!content)
        return false;
    MakeAFReferenceNames(project, index);

    DAFReader reader(*content);
    if (!reader.Line().startsWith(Identification)) {
        ServiceMessage(text::UnknownFileFormat);
        return false;
    }
    DAFInfo loaded = *entry;
    if (!ReadEntry(reader, loaded)) {
        WriteLogLine("CProject::LoadDAF");
        return false;
    }
    *entry = std::move(loaded);
    return true;
}
