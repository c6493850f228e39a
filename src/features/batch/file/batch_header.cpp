#include "features/batch/file/batch_header.h"

#include "common/binary_io.h"
#include "common/files/files.h"
#include "common/numbers/crc16.h"
#include "common/numbers/numeric.h"
#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_info.h"
#include "features/batch/database/batch_file_info.h"

#include <algorithm>

namespace {

constexpr char Magic[] = "ZELKBATCH";
constexpr int ProjectRoomField = 56;
constexpr int SignatureCountField = 143;
constexpr int FirstSignatureField = 145;
constexpr int PrintoutField = 5814;
constexpr int SecondPrintoutOptionField = 6125;
constexpr int FirstImageDeviceField = 6573;
constexpr int RelocatedField = 7012;
constexpr int ElectronicSignatureField = 7013;
constexpr int CrcField = 7014;

constexpr int SignatureSize = 623;
constexpr int SignatureTitleSize = 160;
constexpr int SignatureUserSize = 100;
constexpr int SignatureCommentSize = 254;
constexpr int MaxSignatureTitleLength = 76; ///< what fits its field when scrambled
constexpr int ChannelSetSize = 309;
constexpr int MaxPrintoutChannel = 500;
constexpr int PrinterNameSize = 200;
constexpr int ImageDeviceSize = 20;
constexpr int ImageSlots = 30;
constexpr int PluginSlots = 29; ///< the size field of a thirtieth would overlap `RelocatedField`
constexpr std::uint32_t IndexBesideMark = 0xFFFFFFFF;
constexpr std::int64_t MaxRecordSize = 1 << 20;

QByteArray PrintoutBytes(const BatchPrintout& printout)
{
    QByteArray channels(ChannelSetSize, '\0');
    for (const int number : printout.channels) {
        if (number >= 1 && number <= MaxPrintoutChannel)
            channels[(number - 1) / 8] = static_cast<char>(channels[(number - 1) / 8] | 1 << (number - 1) % 8);
    }
    ByteWriter out;
    out.Put<std::uint8_t>(printout.enabled);
    out.PutBytes(channels);
    out.Put(printout.firstOption);
    out.Put(printout.secondOption);
    out.Put<std::int32_t>(TruncateToInt(printout.interval));
    out.Put(printout.thirdOption);
    out.Put(printout.fourthOption);
    out.PutText(printout.printerName, PrinterNameSize);
    return out.Bytes();
}

} // namespace

const std::vector<BatchMember>& batch_member::InFileOrder()
{
    static const std::vector<BatchMember> order = [] {
        std::vector members{Alarms, EventLog, ChannelEvents, Functions, Polynomials, PrintLayout, WindowLayout};
        for (int index = 0; index < PluginSlots; ++index)
            members.push_back(PluginFile(index));
        for (int index = 0; index < ImageSlots; ++index)
            members.push_back(Images(index));
        members.insert(members.end(), {Project, Record, Index, Data});
        return members;
    }();
    return order;
}

std::optional<BatchFileHeader> BatchFileHeader::FromBytes(const QByteArray& bytes, std::int64_t fileSize)
{
    if (bytes.size() != Size)
        return std::nullopt;
    BatchFileHeader header;
    header.m_bytes = bytes;
    return header.ToBytes() == bytes && header.FitsFile(fileSize) ? std::optional(header) : std::nullopt;
}

bool BatchFileHeader::FitsFile(std::int64_t fileSize) const
{
    // Readers take everything behind the data's offset for data.
    const MemberPlace data = Place(batch_member::Data);
    if (data.offset < Size || data.offset + data.size != fileSize || Place(batch_member::Project).size == 0)
        return false;
    std::vector<MemberPlace> places;
    for (const BatchMember member : batch_member::InFileOrder()) {
        if (const MemberPlace place = Place(member); place.size > 0 && member != batch_member::Data)
            places.push_back(place);
    }
    std::ranges::sort(places, {}, &MemberPlace::offset);
    std::int64_t end = Size;
    for (const MemberPlace& place : places) {
        if (place.offset < end)
            return false;
        end = place.offset + place.size;
    }
    return end <= data.offset;
}

QByteArray BatchFileHeader::ToBytes() const
{
    QByteArray bytes = m_bytes;
    std::ranges::copy(Magic, bytes.data());
    StoreLe(bytes.data() + CrcField, ComputeCrc16(QByteArrayView(bytes).first(CrcField)));
    return bytes;
}

void BatchFileHeader::Clear()
{
    m_bytes.fill('\0', Size);
    StoreLe<std::uint16_t>(m_bytes.data() + SecondPrintoutOptionField, 1);
}

void BatchFileHeader::FillFromBatch(const BatchInfo& batch)
{
    const int count = batch.signatures.enabled ? std::clamp(batch.signatures.count, 0, BatchSignatureCount) : 0;
    StoreLe(m_bytes.data() + SignatureCountField, static_cast<std::uint16_t>(count));
    for (int index = 0; index < count; ++index) {
        const QByteArray title =
            ScrambleBytesToHex(ToStoredText(batch.signatures.texts[index], MaxSignatureTitleLength));
        m_bytes.replace(FirstSignatureField + index * SignatureSize, title.size(), title);
    }
    m_bytes[ElectronicSignatureField] = TheAuditTrail().IsActive();
    const QByteArray printout = PrintoutBytes(batch.printout);
    m_bytes.replace(PrintoutField, printout.size(), printout);
}

std::vector<StoredSignature> BatchFileHeader::Signatures() const
{
    const int count = LoadLe<std::uint16_t>(m_bytes.constData() + SignatureCountField);
    std::vector<StoredSignature> signatures(std::min(count, BatchSignatureCount));
    ByteReader in(QByteArrayView(m_bytes).sliced(FirstSignatureField));
    for (StoredSignature& signature : signatures) {
        signature.title = in.GetText(SignatureTitleSize).toLatin1();
        signature.time = in.Get<double>();
        signature.userName = in.GetText(SignatureUserSize).toLatin1();
        signature.userId = in.GetText(SignatureUserSize).toLatin1();
        signature.comment = in.GetText(SignatureCommentSize).toLatin1();
        signature.rejected = in.Get<std::uint8_t>() != 0;
    }
    return signatures;
}

std::uint32_t BatchFileHeader::Word(int field) const
{
    return LoadLe<std::uint32_t>(m_bytes.constData() + field);
}

void BatchFileHeader::SetWord(int field, std::int64_t value)
{
    StoreLe(m_bytes.data() + field, static_cast<std::uint32_t>(value));
}

MemberPlace BatchFileHeader::Place(BatchMember member) const
{
    if (member == batch_member::Index && IsIndexBeside())
        return {};
    const bool onlyRoomKnown = member == batch_member::Project && Word(member.sizeField) == 0;
    return {Word(member.offsetField), onlyRoomKnown ? ProjectRoom() : Word(member.sizeField)};
}

void BatchFileHeader::SetPlace(BatchMember member, MemberPlace place)
{
    SetWord(member.offsetField, place.offset);
    SetWord(member.sizeField, place.size);
}

std::int64_t BatchFileHeader::ProjectRoom() const
{
    return Word(ProjectRoomField);
}

void BatchFileHeader::SetProjectRoom(std::int64_t room)
{
    SetWord(ProjectRoomField, room);
}

bool BatchFileHeader::IsIndexBeside() const
{
    return Word(batch_member::Index.offsetField) == IndexBesideMark;
}

void BatchFileHeader::SetIndexBeside()
{
    SetPlace(batch_member::Index, {IndexBesideMark, 0});
}

QString BatchFileHeader::ImageDevice(int index) const
{
    return ByteReader(QByteArrayView(m_bytes).sliced(FirstImageDeviceField + index * ImageDeviceSize))
        .GetText(ImageDeviceSize);
}

void BatchFileHeader::SetImageDevice(int index, const QString& name)
{
    m_bytes.replace(FirstImageDeviceField + index * ImageDeviceSize, ImageDeviceSize,
                    ToStoredText(name, ImageDeviceSize).leftJustified(ImageDeviceSize, '\0'));
}

void BatchFileHeader::SetRelocated(bool relocated)
{
    m_bytes[RelocatedField] = relocated;
}

std::optional<BatchFileHeader> ReadBatchFileHeader(const QString& path)
{
    File file = OpenFileShared(path, OpenMode::Read);
    return file ? BatchFileHeader::FromBytes(file.Read(BatchFileHeader::Size), file.Size()) : std::nullopt;
}

std::optional<BatchFileInfo> ReadBatchFileInfo(const QString& path)
{
    const std::optional<BatchFileHeader> header = ReadBatchFileHeader(path);
    const MemberPlace place = header ? header->Place(batch_member::Record) : MemberPlace();
    File file = OpenFileShared(path, OpenMode::Read);
    if (place.size == 0 || place.size > MaxRecordSize || !file.Seek(place.offset))
        return std::nullopt;
    const BatchFileInfo record = ParseBatchEntry(file.Read(place.size));
    return record.damaged ? std::nullopt : std::optional(record);
}
