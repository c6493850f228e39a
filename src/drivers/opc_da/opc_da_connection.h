#pragma once

#include "drivers/kit/output_jobs.h"
#include "drivers/opc_da/opc_da_server.h"
#include "engine/devices/table/scan_record.h"

#include <condition_variable>
#include <map>
#include <stop_token>

/// A device's server, its groups and its items during a measurement. All calls to the server are made by one thread of
/// the device's own, since each may take long; the other functions only leave work for it. Any thread, unless told
/// otherwise.
class OPCConnection {
public:
    OPCConnection(int deviceIndex, const OPCDeviceSettings& settings);
    OPCConnection(const OPCConnection&) = delete;
    OPCConnection& operator=(const OPCConnection&) = delete;
    ~OPCConnection() { Disconnect(); }

    /// One pass of the device's thread.
    void RunPass(const std::stop_token& stop);

    /// Waits for the outcome, a minute at most.
    bool WaitForConnect();
    /// Waits until the server is released, ten seconds at most.
    void WaitForDisconnect();

    /// Does nothing while a reconnection is under way.
    void StartReconnect();
    bool IsReconnecting() const { return m_nextAttempt != 0; }

    enum class ReadState {
        Pending,
        Failed,
        Done
    };
    /// A reply to an earlier read counts no more.
    void StartRead();
    ReadState GetReadState() const;

    struct Delivery {
        bool hasValue = false;
        bool isBadQualityNew = false; ///< The last delivery had none.
    };
    /// After `Done`. Measurement thread.
    Delivery StoreValues(ScanRecord record, OPCItemValues& latest);
    /// The values come from the server's cache. A scan without any is then none.
    bool IsSynchronous() const { return m_isSynchronous; }

    /// The device's pending outputs. Those that the server has taken then count as sent.
    void StartWrite() { Request(Job::Write); }
    /// Whether texts that were written for a moment are to be emptied now.
    bool TakeAnotherWrite() { return m_needsAnotherWrite.exchange(false); }

private:
    enum class Job : unsigned {
        Connect = 0x1,
        Disconnect = 0x2,
        Read = 0x4,
        Write = 0x8,
    };

    struct Group {
        ZelkOpcGroup* handle = nullptr;
        std::vector<std::uint32_t> items; ///< The server's handles, in the order of the settings.
        bool isAdvised = false;
    };

    struct ReadItem {
        ValueStatus status = ValueStatus::NoData;
        float value = 0;
        QString text; ///< Not null for an item with a text.
        bool hasBadQuality = false;

        /// A text counts also when its number is none, such as the lot "4E500".
        bool HasAnswer() const { return status != ValueStatus::Error || !text.isNull(); }
    };

    struct GroupSettings {
        const char* name;
        int updateMilliseconds;
        bool takesOtherRate;
    };

    void Request(Job job);
    /// False when the time is over first.
    bool WaitFor(Job job, std::chrono::seconds limit);

    // The device's thread.
    bool Connect();
    void Disconnect();
    /// `kindOf` tells in which type an item is exchanged.
    bool OpenGroup(Group& group, const GroupSettings& settings, const OPCChannels& channels,
                   const std::function<ZelkOpcKind(const OPCChannelInfo&)>& kindOf);
    bool OpenReadGroup();
    bool OpenWriteGroup();
    void CloseGroup(Group& group);
    void StepReconnect();
    void Read();
    void Write();
    void PutBackUnansweredWrites();

    // The library's threads.
    void TakeValues(std::uint32_t transaction, std::span<const ZelkOpcItemState> items);
    void TakeWriteResults(std::uint32_t transaction, std::span<const ZelkOpcItemResult> results);
    ReadItem Judge(const ZelkOpcItemState& item) const;
    void TraceValue(std::size_t channel, const ZelkOpcItemState& item) const;
    void EndRead(std::uint32_t transaction, ReadState state);
    std::uint32_t NextTransaction();

    const int m_deviceIndex;
    const OPCServerAccess m_access;
    const OPCChannels m_readItems;
    const OPCChannels m_writeItems;
    const OPCInvalidDataInfo m_invalidData;
    const QString m_scriptFile;
    const ZelkOpcSink m_sink;

    mutable std::mutex m_jobMutex;
    std::condition_variable_any m_jobsChanged;
    Flags<Job> m_jobs;
    Flags<Job> m_runningJobs;
    std::atomic<bool> m_isServerStarting = false;

    std::unique_ptr<OPCServer> m_server;
    Group m_readGroup;
    Group m_writeGroup;
    std::uint32_t m_cancelId = 0; ///< Of the last read.
    QStringList m_rejectedItems;  ///< At the last attempt to connect.
    std::atomic<bool> m_isSynchronous = false;
    std::atomic<double> m_nextAttempt = 0; ///< To reconnect, by the steady clock; 0 while all is well.

    std::atomic<std::uint32_t> m_transactions = 0;
    mutable std::mutex m_readMutex;
    std::uint32_t m_readTransaction = 0;
    ReadState m_readState = ReadState::Failed;
    bool m_hasLateRead = false;
    std::vector<ReadItem> m_values;
    bool m_hadBadQuality = false;

    std::mutex m_writeMutex;
    /// By transaction; the items have the numbers of their outputs as client handles.
    std::map<std::uint32_t, std::vector<AnalogOutputItem>> m_writes;
    std::atomic<bool> m_needsAnotherWrite = false;
};
