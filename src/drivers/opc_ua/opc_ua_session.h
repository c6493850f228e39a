#pragma once

#include "drivers/opc_ua/client/session.h"
#include "drivers/opc_ua/opc_ua_settings.h"
#include "engine/devices/table/scan_record.h"

#include <atomic>

/// What an open device holds: its session, and during a measurement the read that is under way. Each read has a place
/// of its own for its reply, so a late one harms no later scan. Measurement thread, unless told otherwise.
class OPCUASession : public DriverData {
public:
    enum class ReadState {
        Pending,
        Failed,
        Done
    };

    OPCUASession(opcua::SessionOptions options, std::shared_ptr<opcua::Session> session);
    ~OPCUASession() override { CancelRead(); }

    /// The connection, for whoever needs it for a while. Null while the device is closed. Any thread.
    std::shared_ptr<opcua::Session> Connection() const;
    /// Connects anew after `BeginClose`. Neither waits.
    void BeginOpen();
    void BeginClose();

    /// Before a measurement. Waits for the server, which knows the types of the nodes to write.
    void Prepare(const OPCUADeviceInfo& settings);

    bool HasReadChannels() const { return !m_channels.empty(); }
    /// False until a connect that is under way has ended.
    bool StartRead();
    ReadState State() const;
    void CancelRead();
    /// After `Done`: fills every place of the record once. False, and nothing changes, when the reply makes no sense.
    bool StoreValues(ScanRecord record, OPCItemValues& latest) const;

    /// Writes the device's pending outputs, and later those that a server has taken count as sent. Any thread.
    void WriteOutputs(int deviceIndex);
    /// Whether texts that were written for a moment are to be emptied now.
    bool TakeAnotherWrite() { return m_needsAnotherWrite.exchange(false); }

private:
    struct Read {
        std::mutex mutex;
        std::vector<opcua::Reply> replies;
        std::size_t missing = 0;
        bool hasFailed = false;
    };

    /// As many channels as the server reads at once.
    struct ReadPart {
        opcua::Request request;
        std::size_t count;
    };

    struct Channel {
        OPCUAChannelInfo info;
        int valueCount = 1;
    };

    struct WriteChannel {
        opcua::NodeId node;
        opcua::ValueType type = opcua::ValueType::Double;
    };

    /// The name that a channel's node has at a server with these namespaces. No node has the one that it gets while the
    /// server lacks its own.
    opcua::NodeId NodeNow(opcua::NodeId node, QStringList namespaces) const;
    void MakeReadParts(const QStringList& namespaces);
    /// One for each channel; nothing when a reply makes no sense.
    std::optional<std::vector<opcua::DataValue>> Results() const;
    /// Gives the value as the record has it.
    DeviceScanValue Judge(const Channel& channel, std::optional<float> number) const;

    const opcua::SessionOptions m_options;

    mutable std::mutex m_connectionMutex;
    std::shared_ptr<opcua::Session> m_connection;
    std::vector<std::shared_ptr<opcua::Session>> m_closing;

    std::vector<Channel> m_channels;
    std::vector<WriteChannel> m_writeChannels;
    std::size_t m_mostReads = 1; ///< That the server takes at once.
    std::size_t m_mostWrites = 1;
    QStringList m_namespaces; ///< By the index that the channels have for them.
    OPCUAInvalidDataInfo m_invalidData;
    QString m_scriptFile;

    std::vector<ReadPart> m_readParts;
    QStringList m_readNamespaces; ///< As the server had them when these were made.
    bool m_lacksNamespace = false;
    std::shared_ptr<Read> m_read;
    std::vector<std::uint32_t> m_readIds;

    std::atomic<bool> m_needsAnotherWrite = false;
};
