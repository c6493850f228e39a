#include "features/remote/wire/remote_frame.h"

#include "common/binary_io.h"
#include "common/compression/lzo_buffer.h"
#include "common/numbers/crc16.h"

#include <utility>

namespace {

constexpr int ExtensionSize = 32;
constexpr int ExtensionReserve = 24;
constexpr std::uint32_t CompressedFlag = 0x1;

void PutHeader(ByteWriter& writer, const RemoteFrameHeader& header, qsizetype payloadLength)
{
    writer.Put(header.magic);
    writer.Put(header.code);
    writer.Put(header.check);
    PutGuid(writer, header.guid);
    writer.Put(header.p5);
    writer.Put(header.p6);
    writer.Put(static_cast<std::uint32_t>(payloadLength));
    writer.Put(header.replyCapacity);
    writer.Put(ComputeCrc16(writer.Bytes()));
}

} // namespace

void PutGuid(ByteWriter& writer, const QUuid& guid)
{
    writer.Put<std::uint32_t>(guid.data1);
    writer.Put<std::uint16_t>(guid.data2);
    writer.Put<std::uint16_t>(guid.data3);
    for (const std::uint8_t byte : guid.data4)
        writer.Put(byte);
}

QUuid GetGuid(ByteReader& reader)
{
    QUuid guid;
    guid.data1 = reader.Get<std::uint32_t>();
    guid.data2 = reader.Get<std::uint16_t>();
    guid.data3 = reader.Get<std::uint16_t>();
    for (std::uint8_t& byte : guid.data4)
        byte = reader.Get<std::uint8_t>();
    return guid;
}

QByteArray EncodeFrame(const RemoteFrameHeader& header, QByteArrayView payload)
{
    ByteWriter writer;
    PutHeader(writer, header, payload.size());
    writer.PutBytes(payload);
    return writer.Bytes();
}

QByteArray EncodeExtendedFrame(RemoteFrameHeader header, QByteArrayView payload)
{
    const std::optional<QByteArray> packed = payload.isEmpty() ? std::nullopt : CompressBuffer(payload);
    const QByteArrayView sent = packed ? QByteArrayView(*packed) : payload;
    header.magic = REMOTE_FRAME_MAGIC_EXTENDED;
    ByteWriter writer;
    PutHeader(writer, header, sent.size());
    writer.Put(ComputeCrc16(sent));
    writer.Put<std::uint32_t>(packed ? CompressedFlag : 0);
    writer.PutZeros(ExtensionReserve);
    writer.Put(ComputeCrc16(writer.Bytes()));
    writer.PutBytes(sent);
    return writer.Bytes();
}

QByteArray EncodeAcknowledgement(const RemoteFrameHeader& received, std::uint32_t magic)
{
    return EncodeFrame({.magic = magic, .code = received.AnswerCode()});
}

std::int32_t PayloadCheck(QByteArrayView payload)
{
    return payload.isEmpty() ? 0 : ComputeCrc16(payload);
}

std::optional<QByteArray> PlainPayload(const RemoteFrame& frame)
{
    if (!frame.extension || frame.payload.isEmpty())
        return frame.payload;
    if (ComputeCrc16(frame.payload) != frame.extension->payloadCrc)
        return std::nullopt;
    if (!frame.extension->compressed)
        return frame.payload;
    if (ByteReader(frame.payload).Get<std::uint64_t>() > MaxFramePayload)
        return std::nullopt;
    return UncompressBuffer(frame.payload);
}

FrameReader::Step FrameReader::Next(RemoteFrame& frame)
{
    if (!m_header) {
        if (m_bytes.size() < FrameHeaderSize)
            return Step::NeedMore;
        m_header = TakeHeader();
        if (!m_header)
            return Step::BadHeader;
    }
    if (m_header->payloadLength > m_rules.maxPayload)
        return Step::Oversized;
    const bool extended = m_header->magic != m_rules.magic;
    if (m_bytes.size() < qsizetype{m_header->payloadLength} + (extended ? ExtensionSize : 0))
        return Step::NeedMore;

    frame = {.header = *std::exchange(m_header, std::nullopt)};
    if (extended) {
        const QByteArray bytes = TakeBytes(ExtensionSize);
        ByteReader reader(bytes);
        frame.extension = {.payloadCrc = reader.Get<std::uint16_t>(),
                           .compressed = (reader.Get<std::uint32_t>() & CompressedFlag) != 0};
    }
    frame.payload = TakeBytes(frame.header.payloadLength);
    return Step::Frame;
}

void FrameReader::Discard()
{
    m_bytes.clear();
    m_header.reset();
}

std::optional<RemoteFrameHeader> FrameReader::TakeHeader()
{
    const QByteArray bytes = TakeBytes(FrameHeaderSize);
    ByteReader reader(bytes);
    RemoteFrameHeader header{.magic = reader.Get<std::uint32_t>(),
                             .code = reader.Get<std::uint32_t>(),
                             .check = reader.Get<std::int32_t>(),
                             .guid = GetGuid(reader),
                             .p5 = reader.Get<std::int32_t>(),
                             .p6 = reader.Get<std::int32_t>(),
                             .payloadLength = reader.Get<std::uint32_t>(),
                             .replyCapacity = reader.Get<std::uint32_t>()};
    if (header.magic != m_rules.magic && !(m_rules.acceptsExtended && header.magic == REMOTE_FRAME_MAGIC_EXTENDED))
        return std::nullopt;
    if (m_rules.repliesAreAcknowledgements && header.IsReply()) {
        header.payloadLength = 0;
        return header;
    }
    const std::uint16_t crc = ComputeCrc16(QByteArrayView(bytes).first(reader.Position()));
    return reader.Get<std::uint16_t>() == crc ? std::optional(header) : std::nullopt;
}

QByteArray FrameReader::TakeBytes(qsizetype count)
{
    if (count == m_bytes.size())
        return std::exchange(m_bytes, {});
    const QByteArray taken = m_bytes.first(count);
    m_bytes.remove(0, count);
    return taken;
}
