#pragma once

#include <QByteArray>
#include <QUuid>

#include <cstdint>
#include <optional>

// The frames in which instances of the program, and the central server, talk over TCP: a header of 46 bytes, in one
// kind of frame an extension of 32, and the payload.

class ByteReader;
class ByteWriter;

inline constexpr std::uint32_t REMOTE_FRAME_MAGIC = 0x01FF6599;
inline constexpr std::uint32_t REMOTE_FRAME_MAGIC_EXTENDED = 0x02FF6599;

inline constexpr std::uint32_t REMOTE_CODE_MASK = 0x00FFFFFF;
inline constexpr std::uint32_t REMOTE_CODE_ACK_REQUESTED = 0x40000000;
inline constexpr std::uint32_t REMOTE_CODE_REPLY = 0x80000000;

inline constexpr int FrameHeaderSize = 46;
inline constexpr std::uint32_t MaxFramePayload = 64 << 20;

struct RemoteFrameHeader {
    std::uint32_t magic = REMOTE_FRAME_MAGIC;
    std::uint32_t code = 0xFFFFFFFF;
    std::int32_t check = 0; ///< of a request: its payload's CRC, or 0; of a reply: the result
    QUuid guid = {};        ///< the parameters p1 to p4; `data1` is p1
    std::int32_t p5 = 0;
    std::int32_t p6 = 0;
    std::uint32_t payloadLength = 0; ///< the encoders set it
    std::uint32_t replyCapacity = 0;

    int Code() const { return static_cast<int>(code & REMOTE_CODE_MASK); }
    bool IsReply() const { return (code & REMOTE_CODE_REPLY) != 0; }
    bool WantsAcknowledgement() const { return (code & REMOTE_CODE_ACK_REQUESTED) != 0; }
    /// The code word of this frame's reply or acknowledgement.
    std::uint32_t AnswerCode() const { return (code & ~REMOTE_CODE_ACK_REQUESTED) | REMOTE_CODE_REPLY; }
};

struct RemoteFrameExtension {
    std::uint16_t payloadCrc = 0;
    bool compressed = false;
};

struct RemoteFrame {
    RemoteFrameHeader header = {};
    std::optional<RemoteFrameExtension> extension = {};
    QByteArray payload = {}; ///< as it travelled
};

/// The 16 bytes of a GUID: its three numbers little-endian, then eight bytes.
void PutGuid(ByteWriter& writer, const QUuid& guid);
QUuid GetGuid(ByteReader& reader);

QByteArray EncodeFrame(const RemoteFrameHeader& header, QByteArrayView payload = {});
/// Compresses the payload where that is possible.
QByteArray EncodeExtendedFrame(RemoteFrameHeader header, QByteArrayView payload);
QByteArray EncodeAcknowledgement(const RemoteFrameHeader& received, std::uint32_t magic = REMOTE_FRAME_MAGIC);

/// The `check` of a request with this payload.
std::int32_t PayloadCheck(QByteArrayView payload);
/// The payload as its sender meant it. Nothing when the extension's CRC is wrong or it does not expand.
std::optional<QByteArray> PlainPayload(const RemoteFrame& frame);

struct FrameRules {
    std::uint32_t magic = REMOTE_FRAME_MAGIC;
    bool acceptsExtended = false;
    /// A header with the reply bit is an acknowledgement: its CRC is not checked, and no payload follows it.
    bool repliesAreAcknowledgements = false;
    std::uint32_t maxPayload = MaxFramePayload;
};

/// Cuts a byte stream into frames. It holds only the bytes that have arrived, whatever length a header announces.
class FrameReader {
public:
    enum class Step {
        NeedMore,
        Frame,
        BadHeader, ///< its 46 bytes are dropped
        Oversized, ///< the stream cannot be followed any further: close it
    };

    explicit FrameReader(const FrameRules& rules = {}) : m_rules(rules) {}

    void Append(QByteArrayView bytes) { m_bytes.append(bytes); }
    /// Call it until it needs more. `frame` is set for `Step::Frame`.
    Step Next(RemoteFrame& frame);

    /// The header of the frame whose rest is awaited.
    const std::optional<RemoteFrameHeader>& Pending() const { return m_header; }
    /// Forgets all that has arrived.
    void Discard();

private:
    std::optional<RemoteFrameHeader> TakeHeader();
    QByteArray TakeBytes(qsizetype count);

    FrameRules m_rules;
    QByteArray m_bytes;
    std::optional<RemoteFrameHeader> m_header;
};
