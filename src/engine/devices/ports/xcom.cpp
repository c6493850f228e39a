#include "engine/devices/ports/xcom.h"

#include "common/format.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/texts.h"

#include <QDeadlineTimer>

#include <algorithm>
#include <array>
#include <deque>

using namespace std::chrono_literals;

namespace {

constexpr float DefaultWriteSeconds = 1.0f;

std::chrono::milliseconds TimeLeft(const QDeadlineTimer& deadline)
{
    return std::chrono::milliseconds(deadline.remainingTime());
}

} // namespace

bool XCom::Open(OpenFlags flags, std::shared_ptr<platform::SerialLine> line)
{
    if (IsOpen())
        return false;
    m_nonBlocking = line || flags.Has(OpenFlag::NonBlocking);
    m_keepsLineSettings = flags.Has(OpenFlag::KeepLineSettings);
    m_ownsLine = !line;
    if (m_ownsLine) {
        line = std::make_shared<platform::SerialLine>();
        line->Open(platform::SerialDevicePath(m_comNumber));
    }
    if (!line->IsOpen()) {
        SetLastDeviceError(Format("%s %d", text::UnableToOpenCom, m_comNumber));
        return false;
    }
    SetTerminator(DefaultTerminator);
    // Settings that the hardware refuses leave the line as it was; the device's silence then shows it.
    if (!m_keepsLineSettings)
        line->Apply(m_settings);
    m_line = std::move(line);
    return true;
}

void XCom::Attach(std::shared_ptr<platform::SerialLine> line)
{
    if (!IsOpen() || !line)
        return;
    m_line = std::move(line);
    m_ownsLine = false;
}

void XCom::Close()
{
    m_line.reset();
}

std::optional<QByteArray> XCom::ReadLine(int maxLength)
{
    if (!IsOpen())
        return std::nullopt;
    const QDeadlineTimer wholeLine(ToLimit(Timeout()));
    QByteArray line;
    bool terminated = false;
    while (!terminated && line.size() < maxLength) {
        std::uint8_t byte = 0;
        if (m_line->Read({&byte, 1}, m_nonBlocking ? TimeLeft(wholeLine) : BlockingLimit(1)).value_or(0) == 0) {
            if (!m_nonBlocking)
                return std::nullopt;
            break;
        }
        line.append(static_cast<char>(byte));
        terminated = line.back() == Terminator();
    }
    if (terminated && !m_nonBlocking)
        return line;
    const bool isEmpty = line.size() == (terminated ? 1 : 0);
    if (isEmpty || !CheckLine())
        return std::nullopt;
    return line;
}

std::optional<std::uint8_t> XCom::ReadByte()
{
    const auto line = ReadLine(1);
    return line ? std::optional(static_cast<std::uint8_t>(line->front())) : std::nullopt;
}

std::size_t XCom::ReadExact(std::span<std::uint8_t> buffer)
{
    if (!IsOpen())
        return 0;
    const auto count = Fill(buffer, m_nonBlocking ? ToLimit(Timeout()) : BlockingLimit(buffer.size())).value_or(0);
    return count > 0 && CheckLine() ? count : 0;
}

bool XCom::Write(QByteArrayView data)
{
    return Write(data, DefaultWriteSeconds);
}

bool XCom::Write(QByteArrayView data, float seconds)
{
    if (!IsOpen())
        return false;
    const bool awaited = m_nonBlocking && !ThePortSwitches().unawaitedSerialWrites;
    const auto limit = ToLimit(awaited ? seconds : DefaultWriteSeconds);
    if (m_line->Write(data, limit) || (ReopenGoneLine() && m_line->Write(data, limit)))
        return true;
    // The front half of a command must not reach the device later, ahead of the next one.
    m_line->DiscardOutput();
    return !awaited;
}

bool XCom::WriteByte(std::uint8_t byte, float seconds)
{
    return Write({&byte, 1}, seconds);
}

std::size_t XCom::PollReceive()
{
    if (!IsOpen())
        return 0;
    const auto free = m_rxBuffer.subspan(m_rxCount);
    const auto count = Fill(free, m_nonBlocking ? 0ms : BlockingLimit(free.size()));
    m_rxCount += count.value_or(0);
    return count && !m_line->TakeLineError() ? m_rxCount : 0;
}

std::size_t XCom::DiscardInput()
{
    if (!IsOpen())
        return 0;
    std::array<std::uint8_t, DiscardChunk> chunk;
    std::size_t discarded = 0;
    for (std::size_t count = chunk.size(); count == chunk.size() && discarded < MostDiscarded; discarded += count)
        count = Fill(chunk, 0ms).value_or(0);
    m_line->TakeLineError();
    return discarded;
}

std::size_t XCom::BytesWaiting() const
{
    return IsOpen() ? m_line->BytesWaiting() : 0;
}

/// Reads until the buffer is full or the time is over. Nothing when the line is gone and gave no byte.
std::optional<std::size_t> XCom::Fill(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit)
{
    const QDeadlineTimer deadline(limit);
    std::size_t filled = 0;
    while (filled < buffer.size()) {
        const auto count = m_line->Read(buffer.subspan(filled), TimeLeft(deadline));
        if (count.value_or(0) == 0)
            return filled > 0 ? filled : count;
        filled += *count;
    }
    return filled;
}

std::chrono::milliseconds XCom::BlockingLimit(std::size_t bytes) const
{
    return ToLimit(Timeout()) + static_cast<int>(bytes) * 1ms;
}

bool XCom::CheckLine()
{
    if (!m_line->TakeLineError())
        return true;
    SetLastDeviceError("Com setting error");
    return false;
}

/// Reconnecting cannot be left to do this: the port stays open for as long as any one of its devices is.
bool XCom::ReopenGoneLine()
{
    if (!m_ownsLine || !m_line->IsGone() || !m_line->Open(platform::SerialDevicePath(m_comNumber)))
        return false;
    if (!m_keepsLineSettings)
        m_line->Apply(m_settings);
    return true;
}

XCom* FindComPort(int comNumber)
{
    static std::deque<XCom> ports = [] {
        std::deque<XCom> all;
        for (int number = 1; number <= ComPortCount; ++number)
            all.emplace_back(number);
        return all;
    }();
    return comNumber >= 1 && comNumber <= ComPortCount ? &ports[static_cast<std::size_t>(comNumber - 1)] : nullptr;
}
