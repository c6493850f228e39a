#include "drivers/kit/stepped_poll.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"

namespace {

void Trace(const DriverCall& call, const char* step)
{
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(step, call.device.name);
}

} // namespace

DeviceStatus SteppedPoll::Step(const DriverCall& call)
{
    switch (static_cast<Phase>(call.device.pollStep)) {
    case Phase::Start:
        return StartScan(call);
    case Phase::Send:
        return SendRequest(call);
    case Phase::Await:
        return AwaitReply(call);
    case Phase::PauseBetweenRequests:
        return SecondsInPhase() >= Pause(call) ? SendRequest(call) : DEV_STATUS_BUSY;
    case Phase::PauseBeforeRetry:
        return SecondsInPhase() >= Pause(call) ? StartScan(call) : DEV_STATUS_BUSY;
    case Phase::Finished:
        break;
    }
    return DEV_STATUS_BUSY;
}

DeviceStatus SteppedPoll::StartScan(const DriverCall& call)
{
    if (IsDevicePortBusy(call.index))
        return DEV_STATUS_BUSY;
    // Before the select, whose echo would otherwise be mixed up with what is left of an earlier reply.
    FlushDeviceInput(call.index);
    OpenResult selected = SelectDevice(call.index);
    if (selected == OpenResult::NotPossible) {
        selected = ReconnectDevice(call.index, true);
        if (selected == OpenResult::Ok) {
            Trace(call, "ReInitInterface OK");
            Reconnected(call);
        }
    }
    if (selected == OpenResult::Busy)
        return DEV_STATUS_BUSY;
    if (selected != OpenResult::Ok)
        return Finish(call, DEV_STATUS_ERROR);
    Trace(call, "GetData0");
    m_request = 0;
    return SendRequest(call);
}

DeviceStatus SteppedPoll::SendRequest(const DriverCall& call)
{
    Trace(call, "GetData1");
    // What followed the reply before must not be taken for the next one.
    if (m_request > 0)
        FlushDeviceInput(call.index);
    const Request request = MakeRequest(call, m_request);
    WriteDeviceBytes(call.index, request.bytes, true);
    call.device.scanBuffer.resize(std::max(request.longestReply, 1));
    SetDeviceReceiveBuffer(call.index, call.device.scanBuffer);
    return Enter(call, Phase::Await);
}

DeviceStatus SteppedPoll::AwaitReply(const DriverCall& call)
{
    DeviceInterfaceData& device = call.device;
    const int count = PollDeviceReceiveBuffer(call.index);
    const ScanRecord record = GetScanRecord(device, 0);
    const Reply reply = count > 0 ? TakeReply(call, m_request, QByteArrayView(device.scanBuffer.data(), count), record)
                                  : Reply::Incomplete;
    switch (reply) {
    case Reply::TakenLast:
        device.requestTime = GetLocalTimeSeconds();
        SetScanTime(record, device.requestTime);
        device.scanCount = 1;
        return Finish(call, DEV_STATUS_DONE);
    case Reply::Taken:
        ++m_request;
        return Pause(call) > 0 ? Enter(call, Phase::PauseBetweenRequests) : SendRequest(call);
    case Reply::Invalid:
    case Reply::Misfit:
        Trace(call, "GetData Error");
        return FailAttempt(call, reply == Reply::Invalid ? PollError::InvalidReply : PollError::IncompleteReply);
    case Reply::Incomplete:
        break;
    }
    if (count >= std::ssize(device.scanBuffer))
        return FailAttempt(call, PollError::InvalidReply);
    const bool connected = IsNetDeviceConnected(call.index);
    if (connected && SecondsInPhase() <= device.timeout)
        return DEV_STATUS_BUSY;
    Trace(call, connected ? "GetData Timeout" : "Connection down");
    if (count > 0)
        ReplyBrokeOff(call, QByteArrayView(device.scanBuffer.data(), count));
    return FailAttempt(call, count > 0 ? PollError::IncompleteReply : PollError::NoReply);
}

DeviceStatus SteppedPoll::FailAttempt(const DriverCall& call, PollError error)
{
    DeviceInterfaceData& device = call.device;
    WriteTrace(QString("Retry %1").arg(device.retryCount), device.name);
    StopDevicePortIO(call.index);
    DeselectDevice(call.index);
    if (IsNetDeviceConnected(call.index) && device.retryCount++ < device.retries)
        return Enter(call, Phase::PauseBeforeRetry);
    device.errorDetail = error;
    ReconnectDevice(call.index);
    return Finish(call, DEV_STATUS_ERROR);
}

DeviceStatus SteppedPoll::Enter(const DriverCall& call, Phase phase)
{
    call.device.pollStep = static_cast<int>(phase);
    m_phaseStart = GetPerformanceSeconds();
    return DEV_STATUS_BUSY;
}

DeviceStatus SteppedPoll::Finish(const DriverCall& call, DeviceStatus status)
{
    DeselectDevice(call.index);
    call.device.retryCount = 0;
    if (status != DEV_STATUS_DONE)
        call.device.scanCount = 0;
    Enter(call, Phase::Finished);
    return status;
}

double SteppedPoll::SecondsInPhase() const
{
    return GetPerformanceSeconds() - m_phaseStart;
}
