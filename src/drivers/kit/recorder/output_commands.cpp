#include "drivers/kit/recorder/output_commands.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_jobs.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "platform/code_page.h"

namespace {

constexpr int MostSendings = 3;

} // namespace

OutputProgress OutputCommandWriter::Step(const DriverCall& call, DeviceOutputInfo& job)
{
    return job.awaitingAnswer ? AwaitAnswer(call, job) : SendNext(call, job);
}

OutputProgress OutputCommandWriter::SendNext(const DriverCall& call, DeviceOutputInfo& job)
{
    OpenResult selected = call.device.requestBusy != 0 ? OpenResult::Busy : SelectDevice(call.index);
    if (selected == OpenResult::NotPossible)
        selected = ReconnectDevice(call.index, true);
    if (selected != OpenResult::Ok)
        return selected == OpenResult::Busy ? OutputProgress::Running : End(OutputProgress::Failed);
    if (IsLoginDue(call.index)) {
        DeselectDevice(call.index);
        if (std::exchange(m_loginTried, true))
            return End(OutputProgress::Failed);
        StartDeviceJob(call.index, [](const DriverCall&, const std::stop_token&) { return true; });
        return OutputProgress::Running;
    }

    m_command = TakeCommand(call, job);
    if (m_command.isEmpty()) {
        DeselectDevice(call.index);
        return End(m_refused ? OutputProgress::Refused : OutputProgress::Finished);
    }
    m_sendings = 0;
    Send(call);
    job.awaitingAnswer = IsAnswered(call);
    if (job.awaitingAnswer)
        SetDeviceReceiveBuffer(call.index, m_answer);
    else
        DeselectDevice(call.index);
    return OutputProgress::Running;
}

void OutputCommandWriter::Send(const DriverCall& call)
{
    FlushDeviceInput(call.index);
    StringToDevice(call.index, m_command + "\r\n");
    m_sendTime = GetPerformanceSeconds();
    m_settling = false;
    ++m_sendings;
}

OutputProgress OutputCommandWriter::AwaitAnswer(const DriverCall& call, DeviceOutputInfo& job)
{
    if (m_settling)
        return m_lateReplies.HasSettled(FlushDeviceInput(call.index)) ? RepeatOrGiveUp(call, job)
                                                                      : OutputProgress::Running;
    const QByteArrayView received(m_answer.data(), std::max(PollDeviceReceiveBuffer(call.index), 0));
    if (received.contains(call.device.terminator) || received.size() == LongestAnswer) {
        WriteTrace(FromCodePage(received), call.device.name);
        if (!IsAcceptance(received))
            return RepeatOrGiveUp(call, job);
        ReleasePort(call, job);
    } else if (!IsNetDeviceConnected(call.index) ||
               GetPerformanceSeconds() - m_sendTime > AnswerTimeout(call) + LateReplyGuard::ExtraTime(call.device)) {
        m_lateReplies.NoteTimeOut(call.index, !received.isEmpty());
        m_settling = true;
    }
    return OutputProgress::Running;
}

OutputProgress OutputCommandWriter::RepeatOrGiveUp(const DriverCall& call, DeviceOutputInfo& job)
{
    if (m_sendings < MostSendings && IsNetDeviceConnected(call.index)) {
        Send(call);
        SetDeviceReceiveBuffer(call.index, m_answer);
        return OutputProgress::Running;
    }
    ReleasePort(call, job);
    if (m_settling) {
        ReconnectDevice(call.index);
        return End(OutputProgress::Failed);
    }
    // The other outputs of the job are still written; it fails at its end.
    m_refused = true;
    return OutputProgress::Running;
}

OutputProgress OutputCommandWriter::End(OutputProgress progress)
{
    m_refused = false;
    m_loginTried = false;
    return progress;
}

void OutputCommandWriter::ReleasePort(const DriverCall& call, DeviceOutputInfo& job)
{
    FlushDeviceInput(call.index);
    DeselectDevice(call.index);
    job.awaitingAnswer = false;
}
