#include "drivers/kit/vxi11_client.h"

#include "drivers/kit/recorder/recorder_block.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/port.h"

#include <QtEndian>

#include <thread>

using namespace std::chrono_literals;

namespace {

// ONC RPC (RFC 5531) over TCP.
constexpr std::uint32_t LastFragment = 0x80000000;
constexpr std::uint32_t CallMessage = 0;
constexpr std::uint32_t ReplyMessage = 1;
constexpr std::uint32_t RpcVersion = 2;
constexpr int WordSize = 4;

constexpr std::uint32_t PortMapperProgram = 100000;
constexpr std::uint32_t PortMapperVersion = 2;
constexpr std::uint32_t TcpProtocol = 6;
constexpr std::uint32_t HighestPort = 0xFFFF;
constexpr std::uint32_t CoreProgram = 0x0607AF;
constexpr std::uint32_t CoreVersion = 1;
constexpr std::uint32_t EndFlag = 0x8;
/// The terminator, or the end of the message.
constexpr std::uint32_t EndReasons = 0x2 | 0x4;

constexpr qsizetype LongestTransfer = 1024 * 1024;
constexpr qsizetype LongestMessage = LongestTransfer + 1024;
constexpr std::size_t ReceiveChunk = 16 * 1024;
/// The instrument reports its own time-out; this is for the way there and back.
constexpr double NetworkAllowance = 1;

/// Not the program clock: the instrument times the same calls by its own.
double SteadySeconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

qsizetype Padding(qsizetype size)
{
    return -size & (WordSize - 1);
}

void AddWords(QByteArray& message, std::initializer_list<std::uint32_t> words)
{
    for (const std::uint32_t word : words) {
        message.resize(message.size() + WordSize);
        qToBigEndian(word, message.end() - WordSize);
    }
}

void AddBytes(QByteArray& message, QByteArrayView bytes)
{
    AddWords(message, {static_cast<std::uint32_t>(bytes.size())});
    message.append(bytes).append(Padding(bytes.size()), '\0');
}

QByteArrayView TakeBytes(RecorderBlockReader& reader)
{
    const QByteArrayView bytes = reader.Take(reader.Get<std::uint32_t>());
    reader.Skip(Padding(bytes.size()));
    return bytes;
}

/// Reads what stands between the number of the call and its results.
bool TakeAcceptance(RecorderBlockReader& reader)
{
    const bool accepted = reader.Get<std::uint32_t>() == ReplyMessage && reader.Get<std::uint32_t>() == 0;
    reader.Skip(WordSize); // the verifier's kind
    TakeBytes(reader);
    return accepted && reader.Get<std::uint32_t>() == 0 && reader;
}

} // namespace

void Vxi11Client::BeginOpen(const QString& address, const QByteArray& deviceName)
{
    Close();
    m_address = address;
    Connect(PortMapperPort);
    m_calls = {{Procedure::GetPort}, {Procedure::CreateLink, deviceName}};
}

void Vxi11Client::BeginWrite(QByteArrayView message)
{
    m_calls.push_back({Procedure::DeviceWrite, message.toByteArray()});
}

void Vxi11Client::BeginRead(qsizetype longest)
{
    m_received.resize(0);
    m_calls.push_back({Procedure::DeviceRead, {}, longest});
}

Vxi11Client::Progress Vxi11Client::Advance()
{
    while (!m_calls.empty()) {
        if (!m_callStart) {
            if (!m_link && m_calls.front().procedure > Procedure::CreateLink)
                return Break();
            Encode(m_calls.front());
            m_callStart = SteadySeconds();
        }
        if (const Progress progress = Transfer(); progress != Progress::Done)
            return progress;
        // One reply a step, or an instrument that never ends its message would hold the caller.
        if (!m_calls.empty() && m_calls.front().procedure == Procedure::DeviceRead && !m_received.isEmpty())
            return Progress::Running;
    }
    return Progress::Done;
}

void Vxi11Client::Abandon()
{
    std::erase_if(m_calls, [](const Call& call) { return call.procedure > Procedure::CreateLink; });
    if (m_calls.empty())
        m_callStart.reset();
    m_received.resize(0);
}

void Vxi11Client::Close()
{
    if (m_link) {
        Encode({Procedure::DestroyLink});
        m_socket.Write(m_outgoing, 0ms);
    }
    Break();
}

bool Vxi11Client::Open(const QString& host, const QByteArray& deviceName)
{
    BeginOpen(ResolveHostAddress(host), deviceName);
    return Await();
}

bool Vxi11Client::Write(QByteArrayView message)
{
    BeginWrite(message);
    return Await();
}

std::optional<QByteArray> Vxi11Client::Read(qsizetype longest)
{
    BeginRead(longest);
    return Await() ? std::optional(m_received) : std::nullopt;
}

void Vxi11Client::Connect(int port)
{
    m_outgoing.clear();
    m_incoming.clear();
    m_fragments.clear();
    m_connecting = true;
    if (m_socket.Create())
        m_socket.BeginConnect(m_address, port);
}

void Vxi11Client::Encode(const Call& call)
{
    const bool toMapper = call.procedure == Procedure::GetPort;
    const auto milliseconds = static_cast<std::uint32_t>(Port::ToLimit(m_timeout).count());
    QByteArray message;
    AddWords(message, {++m_callNumber, CallMessage, RpcVersion, toMapper ? PortMapperProgram : CoreProgram,
                       toMapper ? PortMapperVersion : CoreVersion, static_cast<std::uint32_t>(call.procedure)});
    AddWords(message, {0, 0, 0, 0}); // no credentials, no verifier
    switch (call.procedure) {
    case Procedure::GetPort:
        AddWords(message, {CoreProgram, CoreVersion, TcpProtocol, 0});
        break;
    case Procedure::CreateLink:
        AddWords(message, {0, 0, 0}); // the client's number, no lock, no time for it
        AddBytes(message, call.data);
        break;
    case Procedure::DeviceWrite:
        AddWords(message, {*m_link, milliseconds, 0, call.data.size() <= m_longestWrite ? EndFlag : 0});
        AddBytes(message, call.data.left(m_longestWrite));
        break;
    case Procedure::DeviceRead: {
        const qsizetype wanted = std::clamp<qsizetype>(call.longest - m_received.size(), 0, LongestTransfer);
        AddWords(message, {*m_link, static_cast<std::uint32_t>(wanted), milliseconds, 0, 0, 0});
        break;
    }
    case Procedure::DestroyLink:
        AddWords(message, {*m_link});
        break;
    }
    AddWords(m_outgoing, {LastFragment | static_cast<std::uint32_t>(message.size())});
    m_outgoing += message;
}

/// `Done` when the call that is under way has got its reply.
Vxi11Client::Progress Vxi11Client::Transfer()
{
    const platform::ConnectProgress connect =
        m_connecting ? m_socket.WaitConnected(0ms) : platform::ConnectProgress::Connected;
    if (connect == platform::ConnectProgress::Failed)
        return Break();
    m_connecting = connect == platform::ConnectProgress::Pending;
    if (!m_connecting) {
        std::array<std::uint8_t, ReceiveChunk> chunk;
        const std::optional<std::size_t> sent = m_socket.Write(m_outgoing, 0ms);
        const std::optional<std::size_t> count = m_socket.Read(chunk, 0ms);
        if (!sent || !count || m_incoming.size() + m_fragments.size() > LongestMessage)
            return Break();
        m_outgoing.remove(0, static_cast<qsizetype>(*sent));
        m_incoming.append(QByteArrayView(chunk.data(), static_cast<qsizetype>(*count)));
    }
    while (const std::optional<QByteArray> message = TakeMessage()) {
        if (RecorderBlockReader(*message).Get<std::uint32_t>() == m_callNumber)
            return TakeReply(*message);
    }
    return SteadySeconds() - *m_callStart > m_timeout + NetworkAllowance ? Break() : Progress::Running;
}

std::optional<QByteArray> Vxi11Client::TakeMessage()
{
    while (true) {
        RecorderBlockReader reader(m_incoming);
        const auto mark = reader.Get<std::uint32_t>();
        const QByteArrayView fragment = reader.Take(mark & ~LastFragment);
        if (!reader)
            return std::nullopt;
        m_fragments += fragment;
        m_incoming.remove(0, WordSize + fragment.size());
        if (mark & LastFragment)
            return std::exchange(m_fragments, {});
    }
}

Vxi11Client::Progress Vxi11Client::TakeReply(QByteArrayView message)
{
    RecorderBlockReader reader(message.sliced(WordSize));
    if (!TakeAcceptance(reader))
        return Break();
    m_callStart.reset();
    Call& call = m_calls.front();
    // The port, or else an error number.
    const auto first = reader.Get<std::uint32_t>();
    bool complete = true;
    if (call.procedure == Procedure::GetPort) {
        if (first == 0 || first > HighestPort)
            return Break();
        Connect(static_cast<int>(first));
    } else if (first != 0) {
        m_calls.clear();
        return m_link ? Progress::Failed : Break();
    } else if (call.procedure == Procedure::CreateLink) {
        m_link = reader.Get<std::uint32_t>();
        reader.Skip(WordSize); // the port for aborts
        m_longestWrite = std::clamp<qsizetype>(reader.Get<std::uint32_t>(), 1, LongestTransfer);
    } else if (call.procedure == Procedure::DeviceWrite) {
        const qsizetype taken = reader.Get<std::uint32_t>();
        if (taken == 0 && !call.data.isEmpty())
            return Break();
        complete = call.data.remove(0, std::min(taken, m_longestWrite)).isEmpty();
    } else {
        const bool ended = reader.Get<std::uint32_t>() & EndReasons;
        const QByteArrayView data = TakeBytes(reader);
        if (data.size() > call.longest - m_received.size() || (data.isEmpty() && !ended))
            return Break();
        m_received += data;
        complete = ended || m_received.size() == call.longest;
    }
    if (!reader)
        return Break();
    if (complete)
        m_calls.pop_front();
    return Progress::Done;
}

Vxi11Client::Progress Vxi11Client::Break()
{
    m_socket.Close();
    m_link.reset();
    m_outgoing.clear();
    m_calls.clear();
    Abandon();
    return Progress::Failed;
}

bool Vxi11Client::Await()
{
    Progress progress = Advance();
    for (; progress == Progress::Running; progress = Advance())
        std::this_thread::sleep_for(1ms);
    return progress == Progress::Done;
}
