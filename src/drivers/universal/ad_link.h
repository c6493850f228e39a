#pragma once

#include "drivers/kit/driver.h"
#include "drivers/universal/ad_library.h"
#include "engine/devices/connection/device_connection.h"

#include <atomic>

/// The way to one device: its port, and the user's library for each step that the library takes over. It belongs to
/// the thread that holds the device.
class ADLink {
public:
    ADLink(int deviceIndex, const ADLibrarySettings& library);

    int Index() const { return m_index; }
    const ADLibrary& Library() const { return m_library; }

    // The answers to `DEV_CMD_OPEN` and `DEV_CMD_CLOSE`.
    DriverAnswer Open();
    DriverAnswer Close();
    /// One step towards a working connection. The instrument may want its start command before it answers.
    void Recover(const ADCmdInfo& startCommand);

    /// Whether a new connection is as good as this one, without a library or a command that has to prepare it.
    bool CanBeRedialled() const;
    /// One step towards a new connection in place of one that was ended on purpose, or by a server behind its page.
    OpenResult Redial(bool isForNextPage);

    /// `Ok`, `Busy` or `NotPossible`.
    OpenResult Select(double waitSeconds = 0);
    void EndDialogue();
    /// False once a network peer has hung up.
    bool IsConnected() const;
    int DiscardInput();

    void Send(QByteArray bytes);
    /// The start, stop or test command, after the library's `transform` has seen it. Nothing without a text.
    void SendSingleCommand(const ADCmdInfo& command, ADEntry transform);

    /// Starts collecting input, and says so to the library unless `quietly`.
    void StartReceiving(bool quietly = false);
    /// All that has come since, followed by a zero byte; nothing when the library reports an error.
    std::optional<QByteArrayView> Received();
    /// The same for the answers to outputs, which come through the port wherever there is one.
    void StartAwaitingAnswer();
    std::optional<QByteArrayView> ReceivedAnswer();
    /// What the library makes of the received bytes: the length of a complete reply.
    int AskReplyLength(qsizetype receivedCount);

    /// Sends the command and waits for an answer.
    bool AnswersTestCommand(const ADCmdInfo& command);

private:
    enum class Connection {
        None,
        Library,
        PortByLibrary ///< The library was asked, and has left it to the port.
    };

    void AskReconnectedDevice(const ADCmdInfo& startCommand);
    bool LibraryIsTransport() const { return m_library.Has(ADEntry::DLLOpen); }
    void ListenToPort();
    std::optional<QByteArrayView> FirstBytes(int count);
    bool ReceiveTestBytes();
    bool ReceiveTestLine(const ADCmdInfo& command);

    const int m_index;
    DeviceInterfaceData& m_device;
    const ADLibrary m_library;
    std::atomic<Connection> m_connection = Connection::None;
    std::vector<std::uint8_t> m_buffer;
    bool m_isBeingAsked = false; ///< It has yet to show that it answers after a reconnect.
};
