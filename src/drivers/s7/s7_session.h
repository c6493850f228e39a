#pragma once

#include "drivers/s7/s7_settings.h"
#include "engine/devices/table/scan_record.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

/// What an open device holds: a thread that owns the connection and talks to the PLC, so that nobody else waits. After
/// a loss it connects again by itself, unless the device is suspended. Any thread, unless told otherwise.
class S7Session : public DriverData {
public:
    enum class TaskState {
        Pending,
        Failed,
        Done
    };
    /// Outlives the session, and a late result harms nobody.
    using Ticket = std::shared_ptr<const std::atomic<TaskState>>;
    /// Runs on the session's thread.
    using Task = std::function<bool(s7::Client&)>;

    /// Begins to connect.
    S7Session(int deviceIndex, s7::ConnectOptions options, S7Channels outputs);

    /// As they were when the device was opened. Its settings may be edited while an output is written.
    const S7Channels& Outputs() const { return m_outputs; }

    bool HasTriedToConnect() const;
    bool IsConnected() const;
    /// For the end of the first attempt, and tells how it went.
    bool WaitForConnect();
    QString Error() const;

    // These do not wait.
    /// Also connects anew, without the pause, after a loss.
    void BeginOpen();
    void BeginClose();
    /// Ends the connection, and tries again after a pause.
    void ReconnectLater();
    /// Fails when the device is not connected by then.
    Ticket Start(Task task);
    /// Starts the task and waits for it.
    bool Run(const Task& task);

    // Measurement thread.
    void Prepare(const S7DeviceInfo& settings);
    void StartRead();
    /// An incomplete one counts as failed when the rest is written.
    void StartWrite(std::vector<s7::WriteItem> items, bool isIncomplete);
    TaskState ReadState() const { return StateOf(m_readTicket); }
    TaskState WriteState() const { return StateOf(m_writeTicket); }
    /// After a read is `Done`: fills the record.
    void StoreValues(ScanRecord record, OPCItemValues& latest) const;

private:
    enum class Link {
        Closed,
        Connecting, ///< For the first time since it was opened or dropped.
        Connected,
        Lost
    };

    struct QueuedTask {
        Task task;
        std::shared_ptr<std::atomic<TaskState>> state;
    };

    /// Each read has a place of its own for its values.
    struct Scan {
        std::vector<std::uint8_t> bytes;
        std::vector<s7::ItemResult> results;
    };

    /// What was started with an earlier session has failed.
    static TaskState StateOf(const Ticket& ticket) { return ticket ? ticket->load() : TaskState::Failed; }

    void Serve(const std::stop_token& stop);
    void Connect(s7::Client& client);
    void RunTasks(s7::Client& client);
    bool IsConnectDue() const;

    const int m_deviceIndex;
    const s7::ConnectOptions m_options;
    const S7Channels m_outputs;

    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;
    Link m_link = Link::Connecting;
    double m_reconnectTime = 0; ///< Of a lost connection.
    QString m_error;
    std::deque<QueuedTask> m_tasks;

    bool m_isDropped = false; ///< The PLC has ended the connection, and it is not up again. Of the session's thread.

    // Of the measurement thread.
    S7Channels m_channels;
    std::shared_ptr<const std::vector<s7::Place>> m_places; ///< One for each channel, of no length if it has none.
    QString m_triggerScript;
    std::shared_ptr<Scan> m_scan;
    Ticket m_readTicket;
    Ticket m_writeTicket;

    std::jthread m_thread; ///< Last, so that it ends before the rest goes.
};
