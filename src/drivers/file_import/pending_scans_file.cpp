#include "drivers/file_import/pending_scans_file.h"

#include "common/binary_io.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "engine/devices/table/scan_record.h"
#include "engine/settings/startup/program_paths.h"

#include <algorithm>

// The file holds the count of bytes handed over, which is rewritten in place, and then, under a CRC trailer, the
// layout of the channels, the files of origin and the records.

namespace {

using ByteCount = std::uint64_t;

void PutCounted(ByteWriter& writer, QByteArrayView bytes)
{
    writer.Put<std::uint32_t>(bytes.size());
    writer.PutBytes(bytes);
}

QByteArrayView GetCounted(ByteReader& reader)
{
    return reader.GetBytes(reader.Get<std::uint32_t>());
}

QByteArray DescribeLayout(std::size_t recordSize, const std::vector<FDSourceInfo>& sources)
{
    ByteWriter writer;
    writer.Put<std::uint32_t>(recordSize);
    for (const FDSourceInfo& source : sources) {
        writer.Put<std::int32_t>(source.channels);
        PutCounted(writer, FormatBytes("%s", source.identifier));
    }
    return writer.Bytes();
}

QByteArray CountField(std::size_t bytes)
{
    ByteWriter writer;
    writer.Put<ByteCount>(bytes);
    return writer.Bytes();
}

} // namespace

PendingScansFile::PendingScansFile(const DeviceInterfaceData& device, const FileDriverSettings& settings)
    : m_deviceName(device.name),
      m_path(JoinPath(GetProgramPath(ProgramPath::DeviceDataFolder), Format("FILEDRV-%d.scans", device.specifier))),
      m_recordSize(ScanRecordSize(std::max(device.channels, 0))),
      m_layout(DescribeLayout(m_recordSize, settings.sources))
{
}

PendingScans PendingScansFile::Load()
{
    if (!FileExists(m_path))
        return {};
    if (std::optional<PendingScans> scans = Parse(ReadWholeFile(m_path).value_or(QByteArray())))
        return std::move(*scans);
    const QString aside = m_path + ".old";
    MoveFileWithTimestamp(m_path, aside);
    WriteLogLine(Format("%s: imported scans cannot be used and are kept as %s", m_deviceName, aside));
    return {};
}

bool PendingScansFile::Store(const PendingScans& scans)
{
    m_file.Close();
    ByteWriter body;
    PutCounted(body, m_layout);
    body.Put<std::uint32_t>(scans.files.size());
    for (const FoundFile& file : scans.files) {
        body.Put<std::int64_t>(file.modified);
        PutCounted(body, file.path.toUtf8());
    }
    body.PutBytes(scans.records);
    return EnsureDirectoryExists(m_path, true) &&
           WriteWholeFile(m_path, CountField(scans.handedOver) + body.Bytes() + MakeCrcTrailer(body.Bytes()));
}

void PendingScansFile::NoteHandedOver(std::size_t bytes)
{
    if (!m_file)
        m_file = OpenFileShared(m_path, OpenMode::ReadWrite);
    if (!m_file.WriteAt(0, CountField(bytes)))
        WriteTrace(m_path, "FD NoteHandedOver failed");
}

void PendingScansFile::Remove()
{
    m_file.Close();
    RemoveFile(m_path);
}

std::optional<PendingScans> PendingScansFile::Parse(QByteArrayView content) const
{
    if (content.size() <= qsizetype{sizeof(ByteCount)} + CrcTrailerSize ||
        !VerifyBufferCrc(content.sliced(sizeof(ByteCount)), CrcCheck::Strict))
        return std::nullopt;
    ByteReader reader(content.chopped(CrcTrailerSize));
    PendingScans scans{.handedOver = reader.Get<ByteCount>()};
    if (GetCounted(reader) != m_layout)
        return std::nullopt;
    for (auto count = reader.Get<std::uint32_t>(); count > 0 && reader.IsOk(); --count) {
        const auto modified = reader.Get<std::int64_t>();
        scans.files.push_back({QString::fromUtf8(GetCounted(reader)), modified});
    }
    const QByteArrayView records = reader.GetBytes(reader.Remaining());
    scans.records.assign(records.begin(), records.end());
    const bool fits = scans.records.size() % m_recordSize == 0 && scans.handedOver % m_recordSize == 0 &&
                      scans.handedOver < scans.records.size();
    return reader.IsOk() && fits ? std::optional(std::move(scans)) : std::nullopt;
}
