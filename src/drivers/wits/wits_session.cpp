#include "drivers/wits/wits_session.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/wits/wits_server.h"
#include "engine/devices/connection/device_io.h"
#include "platform/code_page.h"

namespace {

constexpr std::size_t BufferSize = 10000;
constexpr auto PassLength = std::chrono::milliseconds(20);

} // namespace

WITSSession::WITSSession(int deviceIndex, const WITSDeviceInfo& settings, int channels)
    : m_index(deviceIndex), m_dataTimeout(settings.dataTimeout), m_readItems(settings.readItems),
      m_writeItems(settings.writeItems), m_server(settings.running.server), m_buffer(BufferSize),
      m_latest(ScanRecordSize(channels))
{
    Restart();
    // What came before the measurement is of unknown age.
    if (m_server)
        m_server->received.TakeAll();
    m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

bool WITSSession::CopyLatestTo(ScanRecord record) const
{
    const std::scoped_lock lock(m_recordMutex);
    std::copy_n(m_latest.begin(), std::min(m_latest.size(), record.size()), record.begin());
    return !IsLatestTooOld();
}

void WITSSession::Restart()
{
    const std::scoped_lock lock(m_recordMutex);
    SetScanTime(m_latest, GetLocalTimeSeconds());
    m_arrival = GetPerformanceSeconds();
    ForgetValues();
}

bool WITSSession::IsLatestTooOld() const
{
    return GetPerformanceSeconds() - m_arrival > m_dataTimeout;
}

void WITSSession::ForgetValues()
{
    for (int channel = 0; !GetScanValueBytes(m_latest, channel).empty(); ++channel)
        SetScanValue(m_latest, channel, ValueStatus::NoData, 0);
}

void WITSSession::UsePort()
{
    const std::scoped_lock lock(m_portMutex);
    if (std::exchange(m_usesPort, true))
        return;
    m_lines = {};
    m_received.TakeAll();
    SetDeviceReceiveBuffer(m_index, m_buffer);
}

void WITSSession::LeavePort()
{
    const std::scoped_lock lock(m_portMutex);
    m_usesPort = false;
}

bool WITSSession::Send(const std::vector<WITSOutput>& outputs)
{
    const QByteArray text =
        WITSWriteRecords(m_writeItems, outputs, m_sequenceNumber++,
                         QDateTime::fromSecsSinceEpoch(static_cast<qint64>(GetTimeSecondsUtc()), Qt::UTC));
    if (text.isEmpty())
        return true;
    WriteTrace(FromCodePage(text), "WITS");
    if (m_server) {
        m_server->Send(text);
        return true;
    }
    const std::scoped_lock lock(m_portMutex);
    return m_usesPort && WriteDeviceBytes(m_index, text, true);
}

void WITSSession::Run(const std::stop_token& stop)
{
    for (; !stop.stop_requested(); std::this_thread::sleep_for(PassLength)) {
        CollectFromPort();
        WITSReceiveText& received = m_server ? m_server->received : m_received;
        while (const std::optional<QByteArray> text = received.TakeRecord()) {
            const std::scoped_lock lock(m_recordMutex);
            // After an interruption the other channels would still have the values from before it.
            if (IsLatestTooOld())
                ForgetValues();
            if (!WITSTakeRecord(*text, m_readItems, m_latest))
                continue;
            SetScanTime(m_latest, GetLocalTimeSeconds());
            m_arrival = GetPerformanceSeconds();
        }
    }
}

void WITSSession::CollectFromPort()
{
    const std::scoped_lock lock(m_portMutex);
    if (!m_usesPort)
        return;
    const int count = PollDeviceReceiveBuffer(m_index);
    if (count <= 0)
        return;
    m_received.Append(m_lines.Take({m_buffer.data(), count}));
    SetDeviceReceiveBuffer(m_index, m_buffer);
}
