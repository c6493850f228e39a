#include "drivers/universal/ad_link.h"

#include "common/log/log.h"
#include "common/system/thread_rules.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/universal/ad_command_text.h"
#include "drivers/universal/user_library.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int ReceiveCapacity = 100000;
constexpr int LongestTestAnswer = 2000;

} // namespace

ADLink::ADLink(int deviceIndex, const ADLibrarySettings& library)
    : m_index(deviceIndex), m_device(GetDevice(deviceIndex)), m_library(library), m_buffer(ReceiveCapacity + 1)
{
}

DriverAnswer ADLink::Open()
{
    if (!LibraryIsTransport())
        return NotHandled;
    if (m_connection == Connection::Library)
        return DEV_STATUS_CONTINUE;
    QByteArray host = ToCodePage(m_device.netAddress);
    const ADLibrary::Answer answer =
        m_library.Call(ADEntry::DLLOpen, host.data(),
                       {m_index, static_cast<int>(m_device.interfaceType), m_device.address, m_device.secAddress,
                        static_cast<int>(m_device.type), m_device.specifier});
    switch (answer.firstNumber) {
    case ZELK_OPENED:
        m_connection = Connection::Library;
        return DEV_STATUS_CONTINUE;
    case ZELK_OPEN_PORT:
        m_connection = Connection::PortByLibrary;
        return NotHandled;
    default:
        m_connection = Connection::None;
        return DEV_STATUS_ERROR;
    }
}

DriverAnswer ADLink::Close()
{
    // A bus may still be reading into the buffer.
    StopDevicePortIO(m_index);
    const bool wasLibrary = m_connection.exchange(Connection::None) == Connection::Library;
    if (!m_library.Has(ADEntry::DLLClose))
        return NotHandled;
    m_library.Call(ADEntry::DLLClose, nullptr, {m_index});
    return wasLibrary ? DriverAnswer(DEV_STATUS_CONTINUE) : NotHandled;
}

void ADLink::Recover(const ADCmdInfo& startCommand)
{
    // Outside a measurement, and on demand, the connection is made anew for its next use anyway.
    if (!m_device.inUse || m_device.autoRun.openOnDemand != 0)
        return;
    const bool portIsInvolved = m_connection == Connection::PortByLibrary || m_device.reconnectFailTime != 0;
    if (!LibraryIsTransport() || !m_library.Has(ADEntry::DLLClose) || portIsInvolved) {
        if (ReconnectDevice(m_index) == OpenResult::Ok)
            AskReconnectedDevice(startCommand);
    } else if (m_connection == Connection::Library)
        Close();
    else
        Open();
}

bool ADLink::CanBeRedialled() const
{
    return !m_library.IsLoaded() && m_device.reinitCommand.isEmpty() && m_device.inUse &&
           m_device.autoRun.openOnDemand == 0;
}

OpenResult ADLink::Redial(bool isForNextPage)
{
    const DeviceStatus statusBefore = m_device.lastStatus;
    const OpenResult result = ReconnectDevice(m_index, false, true);
    if (result == OpenResult::Ok && !isForNextPage)
        RestoreDeviceOutputs(m_index); // the device may have been restarted meanwhile
    else if (result == OpenResult::Connecting)
        m_device.lastStatus = statusBefore; // it has not failed yet
    return result;
}

/// A converter takes the connection though the instrument behind it is switched off.
void ADLink::AskReconnectedDevice(const ADCmdInfo& startCommand)
{
    if (m_device.reinitCommand.isEmpty() || IsSerialDevice(m_index) || !IsMeasurementThread())
        return;
    m_isBeingAsked = StartDeviceJob(m_index, [this, startCommand](const DriverCall& call, const std::stop_token&) {
        SendSingleCommand(startCommand, ADEntry::DLLPrepareCmd);
        StringToDevice(call.index, call.device.reinitCommand);
        return StringFromDevice(call.index, LongestTestAnswer).has_value();
    });
}

OpenResult ADLink::Select(double waitSeconds)
{
    if (IsDeviceJobRunning(m_index))
        return OpenResult::Busy;
    if (std::exchange(m_isBeingAsked, false) && !HasDeviceJobSucceeded(m_index))
        return OpenResult::NotPossible;
    if (!IsConnected())
        return OpenResult::NotPossible;
    return LibraryIsTransport() ? OpenResult::Ok : SelectDevice(m_index, waitSeconds);
}

void ADLink::EndDialogue()
{
    DeselectDevice(m_index);
    StopDevicePortIO(m_index);
}

bool ADLink::IsConnected() const
{
    if (LibraryIsTransport() && m_connection != Connection::PortByLibrary)
        return m_connection == Connection::Library;
    const OpenState state = m_device.openState;
    return state != OpenState::Closed && state != OpenState::Blocked && IsNetDeviceConnected(m_index);
}

int ADLink::DiscardInput()
{
    return LibraryIsTransport() ? 0 : FlushDeviceInput(m_index);
}

void ADLink::Send(QByteArray bytes)
{
    if (m_library.Has(ADEntry::DLLSendData))
        m_library.Call(ADEntry::DLLSendData, bytes.data(), {m_index, static_cast<int>(bytes.size())});
    else
        WriteDeviceBytes(m_index, bytes, true);
}

void ADLink::SendSingleCommand(const ADCmdInfo& command, ADEntry transform)
{
    if (command.text.isEmpty())
        return;
    QByteArray bytes = ADBuildCommand(command, m_device);
    m_library.Transform(transform, bytes, {m_index});
    Send(bytes);
}

void ADLink::ListenToPort()
{
    SetDeviceReceiveBuffer(m_index, std::span(m_buffer).first(ReceiveCapacity));
}

std::optional<QByteArrayView> ADLink::FirstBytes(int count)
{
    if (count < 0 || count > ReceiveCapacity)
        return std::nullopt;
    m_buffer[count] = 0;
    return QByteArrayView(m_buffer.data(), count);
}

void ADLink::StartReceiving(bool quietly)
{
    if (m_library.IsLoaded())
        std::ranges::fill(m_buffer, 0);
    if (!quietly && m_library.Has(ADEntry::DLLPrepareGetData))
        m_library.Call(ADEntry::DLLPrepareGetData, m_buffer.data(), {m_index, ReceiveCapacity});
    if (!m_library.Has(ADEntry::DLLGetData))
        ListenToPort();
}

std::optional<QByteArrayView> ADLink::Received()
{
    if (!m_library.Has(ADEntry::DLLGetData))
        return FirstBytes(PollDeviceReceiveBuffer(m_index));
    return FirstBytes(m_library.Call(ADEntry::DLLGetData, m_buffer.data(), {m_index, ReceiveCapacity}).firstNumber);
}

void ADLink::StartAwaitingAnswer()
{
    if (m_connection == Connection::Library)
        StartReceiving();
    else
        ListenToPort();
}

std::optional<QByteArrayView> ADLink::ReceivedAnswer()
{
    return m_connection == Connection::Library ? Received() : FirstBytes(PollDeviceReceiveBuffer(m_index));
}

int ADLink::AskReplyLength(qsizetype receivedCount)
{
    return m_library.Call(ADEntry::DLLReceive, m_buffer.data(), {static_cast<int>(receivedCount), m_index}).result;
}

bool ADLink::AnswersTestCommand(const ADCmdInfo& command)
{
    SendSingleCommand(command, ADEntry::DLLTestCmd);
    return m_library.Has(ADEntry::DLLTestReceive) ? ReceiveTestBytes() : ReceiveTestLine(command);
}

bool ADLink::ReceiveTestBytes()
{
    std::array<std::uint8_t, LongestTestAnswer + 1> answer = {};
    for (int count = 1; count <= LongestTestAnswer; ++count) {
        if (!ReadDeviceBytes(m_index, std::span(answer).subspan(count - 1, 1)))
            return false;
        if (m_library.Call(ADEntry::DLLTestReceive, answer.data(), {count}).result != 0)
            break;
    }
    return true;
}

bool ADLink::ReceiveTestLine(const ADCmdInfo& command)
{
    const char terminator = m_device.terminator;
    if (const QByteArray end = ADEndOfLine(command); !end.isEmpty())
        SetDevicePortParameter(m_index, end.back());

    std::optional<QByteArray> line;
    if (m_library.Has(ADEntry::DLLGetString)) {
        std::array<char, LongestTestAnswer + 1> buffer = {};
        const auto limit = static_cast<int>(Port::ToLimit(m_device.timeout).count());
        if (m_library.Call(ADEntry::DLLGetString, buffer.data(), {m_index, LongestTestAnswer, limit}).firstNumber != 0)
            line = TextCursor(QByteArrayView(buffer.data(), LongestTestAnswer)).ScanToken();
    } else {
        line = StringFromDevice(m_index, LongestTestAnswer);
    }
    // The port may only be borrowed from a measurement.
    SetDevicePortParameter(m_index, terminator);
    WriteTrace(FromCodePage(line.value_or(QByteArray())));
    return line.has_value();
}
