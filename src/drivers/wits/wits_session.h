#pragma once

#include "drivers/wits/wits_records.h"

#include <thread>

class WITSServer;

/// Turns the records that a measuring device receives into its latest one, on a thread of its own.
class WITSSession : public DriverData {
public:
    WITSSession(int deviceIndex, const WITSDeviceInfo& settings, int channels);

    bool IsServer() const { return m_server != nullptr; }
    /// Copies the latest record. False when it is too old.
    bool CopyLatestTo(ScanRecord record) const;
    /// No channel has a value any more, and the time-out begins anew.
    void Restart();

    /// Client mode: from then on the thread reads from the device's port, which must be open.
    void UsePort();
    /// And from then on no more; it waits for a read that is under way, which is short.
    void LeavePort();
    /// False when it could not be sent. A server's text waits for a system that takes it.
    bool Send(const std::vector<WITSOutput>& outputs);

private:
    void Run(const std::stop_token& stop);
    void CollectFromPort();
    bool IsLatestTooOld() const;
    void ForgetValues();

    const int m_index;
    const int m_dataTimeout;
    const std::vector<WITSItemInfo> m_readItems;
    const std::vector<WITSItemInfo> m_writeItems;
    const std::shared_ptr<WITSServer> m_server;
    int m_sequenceNumber = 0;

    std::mutex m_portMutex; ///< Guards the port and the next three.
    bool m_usesPort = false;
    std::vector<std::uint8_t> m_buffer;
    WITSLineCollector m_lines;
    WITSReceiveText m_received;

    mutable std::mutex m_recordMutex; ///< Guards the next two.
    std::vector<std::uint8_t> m_latest;
    double m_arrival = 0; ///< On the steady clock, so that setting the clock ages nothing.

    std::jthread m_thread; ///< Last, since it uses the rest.
};
