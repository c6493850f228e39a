#include "engine/devices/ports/xgpib.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "common/time/clock.h"
#include "engine/devices/ports/gpib_library.h"
#include "engine/devices/ports/texts.h"
#include "platform/wait_turns.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace {

/// Reads end at the character in the low byte, compared in all eight bits.
constexpr int EndAtCharacter = 0x1400;
constexpr int NoEosMode = 0;
constexpr int ServiceRequestStatus = 0x100;
constexpr int PauseMilliseconds = 100;

/// The library's time limits in seconds, by their code.
constexpr std::array TimeoutSteps{0.0f, 10e-6f, 30e-6f, 100e-6f, 300e-6f, 1e-3f, 3e-3f,  10e-3f, 30e-3f,
                                  0.1f, 0.3f,   1.0f,   3.0f,    10.0f,   30.0f, 100.0f, 300.0f, 1000.0f};

int TimeoutCode(float seconds)
{
    return static_cast<int>(std::lower_bound(TimeoutSteps.begin(), TimeoutSteps.end() - 1, seconds) -
                            TimeoutSteps.begin());
}

int EosMode(char terminator)
{
    return EndAtCharacter + static_cast<std::uint8_t>(terminator);
}

void PauseIfAsked()
{
    if (ThePortSwitches().gpibPause)
        SleepMilliseconds(PauseMilliseconds);
}

void ReportMissingBoardOnce()
{
    static std::atomic<bool> reported = false;
    if (!reported.exchange(true))
        ShowMessage(text::PortMessageCaption, text::NoGpibBoard);
}

} // namespace

bool XGpib::Open(int board, int primaryAddress, OpenFlags flags)
{
    auto library = GpibLibrary::Load();
    if (!library)
        return false;
    m_library = std::move(library);
    m_board = board;
    SetTerminator(DefaultTerminator);
    if (m_library->ibfindA)
        m_library->ibfindA("GPIB0");
    if (!m_device) {
        const int device =
            m_library->ibdev ? m_library->ibdev(board, primaryAddress, 0, 0, 1, EosMode(Terminator())) : -1;
        if (device < 0) {
            m_library.reset();
            if (!flags.Has(OpenFlag::NonBlocking))
                ReportMissingBoardOnce();
            return false;
        }
        m_device = device;
    }
    m_library->ibeot(*m_device, 1);
    if (m_library->ibclr)
        platform::TakeWaitTurnsDuring([this] { m_library->ibclr(*m_device); });
    SetTimeout(Timeout());
    return true;
}

void XGpib::Close()
{
    if (m_device)
        m_library->ibonl(*m_device, 0);
    m_device.reset();
    m_read.reset();
    m_library.reset();
}

void XGpib::SetTimeout(float seconds)
{
    Port::SetTimeout(seconds);
    if (m_device)
        m_library->ibtmo(*m_device, TimeoutCode(seconds));
}

void XGpib::SetEosMode(bool on)
{
    if (m_device)
        m_library->ibeos(*m_device, on ? EosMode(Terminator()) : NoEosMode);
}

bool XGpib::Write(QByteArrayView data)
{
    if (!m_device)
        return false;
    bool written = false;
    platform::TakeWaitTurnsDuring([&] {
        written = Guarded("XGpib::Write", [&] {
            return GpibLibrary::Succeeded(m_library->ibwrt(*m_device, data.data(), data.size()));
        });
    });
    PauseIfAsked();
    return written;
}

std::optional<QByteArray> XGpib::ReadLine(int maxLength)
{
    if (!m_device || maxLength <= 0)
        return std::nullopt;
    SetEosMode(true);
    const int modeBefore = m_library->PreviousSetting();
    QByteArray line(maxLength, '\0');
    line.resize(static_cast<qsizetype>(m_library->Read(*m_device, line.data(), static_cast<std::size_t>(maxLength))));
    m_library->ibeos(*m_device, modeBefore);
    if (line.isEmpty())
        return std::nullopt;
    const qsizetype end = line.indexOf(Terminator());
    return end < 0 ? line : line.first(end + 1);
}

std::size_t XGpib::ReadExact(std::span<std::uint8_t> buffer)
{
    SetEosMode(false);
    return m_device ? m_library->Read(*m_device, buffer.data(), buffer.size()) : 0;
}

bool XGpib::StartAsyncRead(std::span<std::uint8_t> buffer, bool keepEos)
{
    Port::SetReceiveBuffer(buffer);
    if (!m_device)
        return false;
    if (!keepEos)
        SetEosMode(false);
    m_read = std::make_shared<GpibRead>();
    m_read->device = *m_device;
    m_read->data.resize(static_cast<qsizetype>(buffer.size()));
    m_library->ReadInBackground(m_read);
    return true;
}

void XGpib::SetReceiveBuffer(std::span<std::uint8_t> buffer)
{
    StartAsyncRead(buffer, false);
}

std::size_t XGpib::PollReceive()
{
    if (m_read && m_read->finished) {
        const QByteArray data = std::exchange(m_read, nullptr)->data;
        std::ranges::copy(data, m_rxBuffer.begin());
        m_rxCount = static_cast<std::size_t>(data.size());
        WriteTrace(Format("GAB received: %d", m_rxCount));
    }
    return m_rxCount;
}

void XGpib::Stop()
{
    if (m_device)
        Guarded("XGpib::Stop", [this] { m_library->ibstop(*m_device); });
}

void XGpib::Trigger()
{
    if (!m_device)
        return;
    m_library->ibtrg(*m_device);
    PauseIfAsked();
}

void XGpib::GoToLocal()
{
    if (!m_device)
        return;
    m_library->ibsre(m_board, 0);
    PauseIfAsked();
}

std::optional<std::uint8_t> XGpib::ReadStatusByte()
{
    if (!m_device || !m_library->ibrsp)
        return std::nullopt;
    char statusByte = 0;
    int status = 0;
    platform::TakeWaitTurnsDuring([&] { status = m_library->ibrsp(*m_device, &statusByte); });
    if (!GpibLibrary::Succeeded(status))
        return std::nullopt;
    PauseIfAsked();
    return static_cast<std::uint8_t>(statusByte);
}

bool XGpib::IsServiceRequest()
{
    return m_device && (m_library->ibwait(*m_device, 0) & ServiceRequestStatus) != 0;
}

XGpib* FindGpibPort(int board, int primaryAddress)
{
    static XGpib ports[GpibBoardCount][GpibAddressCount];
    if (board < 0 || board >= GpibBoardCount || primaryAddress < 1 || primaryAddress > GpibAddressCount)
        return nullptr;
    return &ports[board][primaryAddress - 1];
}

bool LoadGpibLibrary()
{
    return GpibLibrary::Load() != nullptr;
}

void ShutdownPorts()
{
    GpibLibrary::Shutdown();
}
