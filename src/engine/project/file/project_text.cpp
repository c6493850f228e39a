#include "engine/project/file/project_text.h"

#include "common/numbers/crc16.h"
#include "common/system/ordered_work.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/sections/sections.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/screen_items.h"
#include "engine/project/scan/scan_devices.h"

namespace {

constexpr qsizetype ChecksumSize = sizeof(std::uint16_t);
constexpr qsizetype UsualSettingsSize = 20000;
constexpr qsizetype UsualRecordSize = 1500;
// A file that ends early gives channels with default values, but its count must not exhaust the memory.
constexpr qsizetype SmallestRecordSize = 64;
constexpr qsizetype MostMissingRecords = 1000;

void DropUnknownActions(CProject& project)
{
    const auto actionCount = std::ssize(project.settings.alarms.actions);
    for (Channel& channel : project.channels) {
        for (AlarmLevelSettings& level : channel.settings.levels) {
            std::ranges::replace_if(
                level.actions, [actionCount](int action) { return action < 0 || action >= actionCount; }, 0);
        }
    }
}

void ReadSettings(const SectionReader& body, CProject& project, int channelCount)
{
    ProjectSettings& settings = project.settings;
    ReadGeneralSettings(body, settings);
    ReadRecording(body, settings);
    ReadColorsAndGroups(body, settings, channelCount);
    ReadAlarmSettings(body, settings);
    ReadLayouts(body, settings);
    if (auto in = body.Find(ProjectKey::AdditionalInfo))
        settings.description.additionalInfo = in->TextLines(in->Number());
    ReadAutomation(body, settings.automation);
    ReadStartAndStop(body, settings);
    ReadAutomaticPrints(body, settings.automation);
    ReadBatchSettings(body, settings);
    ReadColumns(body, settings);
    ReadVariables(body, project);
    ReadTrendLines(body, settings);
    ReadTrailingSections(body, settings);
    for (int index = 0; index < std::ssize(settings.dynamicAlarmFiles); ++index)
        MakeAFReferenceNames(project, index);
}

void WriteChannels(SectionWriter& out, const ChannelList& channels)
{
    constexpr std::int64_t ChannelsPerPart = 250;
    const std::int64_t count = channels.Count();
    std::vector<QByteArray> texts(static_cast<std::size_t>(OrderedWork::SlotCount()));
    const auto write = [&](int, std::int64_t part, int slot) {
        SectionWriter records;
        records.Reserve(UsualRecordSize * ChannelsPerPart);
        ChannelRecordWriter writer(records);
        const std::int64_t end = std::min(count, (part + 1) * ChannelsPerPart);
        for (std::int64_t position = part * ChannelsPerPart; position < end; ++position)
            writer.Write(channels[static_cast<int>(position)].settings);
        texts[slot] = records.TakeBytes();
    };
    OrderedWork((count + ChannelsPerPart - 1) / ChannelsPerPart, write).Run([&](std::int64_t, int slot) {
        out.Raw(texts[slot]);
        return true;
    });
}

} // namespace

QByteArray FormatProjectFile(const CProject& project, const QUuid& guid, const QString& secondCopyOf)
{
    const ProjectSettings& settings = project.settings;
    SectionWriter out;
    out.Reserve(UsualSettingsSize + UsualRecordSize * project.channels.Count());
    WriteIdentity(out, settings, guid, secondCopyOf);
    WriteOwners(out, settings.owners);
    WriteComments(out, settings.description);
    WriteGeneralSettings(out, settings);
    WriteDeviceRows(out, project.scanDevices);
    WriteDataDescription(out, project);
    WriteRecording(out, settings);
    WriteColorsAndGroups(out, settings, project.channels.Count());
    WriteAlarmSettings(out, settings);
    WriteLayouts(out, settings);
    out.Section(ProjectKey::BlockCrc, settings.format.blockCrc);
    out.Section(ProjectKey::AdditionalInfo, settings.description.additionalInfo.size());
    for (const QString& line : settings.description.additionalInfo)
        out.TextLine(line);
    WriteAutomation(out, settings.automation);
    WriteStartAndStop(out, settings);
    WriteAutomaticPrints(out, settings.automation);
    WriteElectronicRecords(out, settings.electronicRecords);
    WriteColumns(out, settings);
    WriteBatchRestore(out, settings.batchRestore);
    WriteVariables(out, project);
    WriteTrendLines(out, settings);
    WriteTrailingSections(out, settings);

    out.EmptyLines(1);
    out.Line(ProjectKey::Channels);
    WriteChannels(out, project.channels);

    QByteArray bytes = out.TakeBytes();
    ByteWriter checksum;
    checksum.Put<std::uint16_t>(ComputeCrc16(bytes));
    return bytes.append(checksum.Bytes());
}

std::optional<ProjectText> ProjectText::Split(QByteArrayView bytes)
{
    qsizetype key = FindKeyLine(bytes, ProjectKey::Channels);
    if (key < 0)
        key = bytes.indexOf(ProjectKey::OldChannels);
    if (key < 0)
        return std::nullopt;
    return ProjectText(bytes, key);
}

ProjectText::ProjectText(QByteArrayView bytes, qsizetype channelKey)
    : m_bytes(bytes), m_settings(bytes.first(std::max<qsizetype>(channelKey - 1, 0))), m_version(FileVersion::Unstated)
{
    m_settings.Section(ProjectKey::Version, m_version);
    if (const qsizetype lineEnd = bytes.indexOf('\n', channelKey); lineEnd >= 0)
        m_channels = bytes.sliced(lineEnd + 1);
    if (m_version > FileVersion::LastWithoutChecksum && m_channels.size() >= ChecksumSize)
        m_channels.chop(ChecksumSize);
}

bool ProjectText::IsChecksumRight() const
{
    return ComputeCrc16(m_bytes.chopped(ChecksumSize)) == LoadLe<std::uint16_t>(m_bytes.last(ChecksumSize).data());
}

bool ProjectText::ReadHead(CProject& project, bool ignoreOrigin) const
{
    project.settings.fileVersion = m_version;
    ReadIdentity(m_settings, project.settings, ignoreOrigin);
    return ReadProjectUsers(m_settings.Rest(), project.settings.owners);
}

bool ProjectText::ReadBody(CProject& project, const std::function<void(const LongWork&)>& run) const
{
    const SectionReader body = m_version > FileVersion::LastWithoutComments
                                   ? ReadComments(m_settings, project.settings.description)
                                   : m_settings;
    const std::optional<int> count = ReadDataDescription(body, project);
    if (!count || *count < 0 || *count > m_channels.size() / SmallestRecordSize + MostMissingRecords)
        return false;
    ReadSettings(body, project, *count);
    if (m_version < FileVersion::FirstWithTextChannels) {
        for (int added = 0; added < *count; ++added)
            AddChannel(project);
        ReadOldChannelEvents(SectionReader(ReadOldChannelRecords(m_channels, project)), project);
    } else {
        SectionReader in(m_channels);
        ChannelList channels;
        run([&](const WorkReport& report) {
            channels = ReadChannels(*count, in, report);
            // Once parsed, the limits are resolved for good in no time.
            for (Channel& channel : channels)
                ResolveAlarmReferences(channel, project);
        });
        project.channels = std::move(channels);
        ReadOldChannelEvents(in, project);
    }
    DropUnknownActions(project);
    RemoveItemsWithoutChannel(project.settings.screens, *count);
    InitScanDevices(project);
    if (m_version > FileVersion::LastWithoutDeviceRows)
        ReadDeviceRows(body, project.scanDevices);
    return true;
}

ChannelList ProjectText::ReadChannels(int count, SectionReader& in, const WorkReport& report) const
{
    ChannelList channels;
    ChannelRecordReader records(in, m_version);
    for (int position = 0; position < count; ++position) {
        records.Read(channels.Append(MakeDefaultChannel()).settings);
        report(static_cast<double>(position) / count);
    }
    return channels;
}
