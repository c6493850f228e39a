#include "drivers/universal/ad_outputs.h"

#include "common/log/log.h"
#include "common/strings/hex_text.h"
#include "common/time/clock.h"
#include "drivers/universal/ad_command_text.h"
#include "drivers/universal/user_library.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int OutputTraceCategory = 11;
constexpr int MostAttempts = 3;

} // namespace

ADOutputWriter::ADOutputWriter(ADLink& link, ADPoll& poll)
    : m_link(link), m_poll(poll), m_device(GetDevice(link.Index()))
{
}

OutputProgress ADOutputWriter::ADWriteOutputs(const ADDeviceSettings& settings, DeviceOutputInfo& job)
{
    if (m_device.suspendAtStart != SuspendMode::Running) {
        job.analog.clear();
        m_itemCount = 0;
        return EndTransmission(job);
    }
    if (m_timesSent > 0)
        return AwaitAnswer(settings, job);
    const OpenResult selected = m_device.requestBusy != 0 ? OpenResult::Busy : m_link.Select();
    if (selected == OpenResult::Busy)
        return OutputProgress::Running;
    return selected == OpenResult::Ok ? SendNext(settings, job) : Fail(settings);
}

OutputProgress ADOutputWriter::SendNext(const ADDeviceSettings& settings, DeviceOutputInfo& job)
{
    std::erase_if(job.analog, [&settings](const AnalogOutputItem& item) {
        return item.status != ValueStatus::Valid || item.outputNumber >= settings.outputCommands.size();
    });
    BuildTransmission(settings, job);
    if (m_transmission.isEmpty())
        return EndTransmission(job);
    if (settings.outputReply == ADOutputReply::None) {
        m_poll.NoteOutputs();
        m_link.Send(m_transmission);
        return EndTransmission(job);
    }
    // The rest of an earlier reply would pass for the answer.
    m_link.DiscardInput();
    SendAndListen();
    return OutputProgress::Running;
}

void ADOutputWriter::BuildTransmission(const ADDeviceSettings& settings, const DeviceOutputInfo& job)
{
    const ADLibrary& library = m_link.Library();
    m_itemCount = 0;
    for (bool collects = true; collects;) {
        m_transmission.clear();
        while (m_itemCount < job.analog.size()) {
            const AnalogOutputItem& item = job.analog[m_itemCount++];
            m_transmission += ADBuildOutputCommand(settings.outputCommands[item.outputNumber], item.value, m_device);
            if (settings.outputReply != ADOutputReply::None)
                break;
        }
        TraceCategory(OutputTraceCategory, FromCodePage(m_transmission), m_device.name);
        const int wishes =
            library.Transform(ADEntry::DLLOutputCmd, m_transmission,
                              {m_link.Index(), m_device.specifier, static_cast<int>(settings.outputCommands.size())});
        collects = (wishes & ZELK_COLLECT_OUTPUTS) != 0 && m_itemCount < job.analog.size();
    }
    if (library.Has(ADEntry::DLLOutputCmd))
        TraceCategory(OutputTraceCategory, BytesToHex(m_transmission), m_device.name);
}

void ADOutputWriter::SendAndListen()
{
    m_link.Send(m_transmission);
    m_link.StartAwaitingAnswer();
    m_sendTime = GetPerformanceSeconds();
    ++m_timesSent;
}

OutputProgress ADOutputWriter::AwaitAnswer(const ADDeviceSettings& settings, DeviceOutputInfo& job)
{
    const std::optional<QByteArrayView> answer = m_link.ReceivedAnswer();
    if (answer && answer->contains(settings.outputReply == ADOutputReply::CarriageReturn ? '\r' : '\n'))
        return EndTransmission(job);
    if (!answer || !m_link.IsConnected())
        return Fail(settings);
    if (GetPerformanceSeconds() - m_sendTime > m_device.timeout) {
        if (m_timesSent >= MostAttempts)
            return Fail(settings);
        StopDevicePortIO(m_link.Index());
        SendAndListen();
    }
    return OutputProgress::Running;
}

OutputProgress ADOutputWriter::EndTransmission(DeviceOutputInfo& job)
{
    m_link.EndDialogue();
    m_timesSent = 0;
    NoteAnalogOutputsSent(std::span(job.analog).first(m_itemCount));
    job.analog.erase(job.analog.begin(), job.analog.begin() + static_cast<std::ptrdiff_t>(m_itemCount));
    return job.analog.empty() ? OutputProgress::Finished : OutputProgress::Running;
}

OutputProgress ADOutputWriter::Fail(const ADDeviceSettings& settings)
{
    m_link.EndDialogue();
    m_timesSent = 0;
    m_link.Recover(settings.prepareCommand);
    return OutputProgress::Failed;
}
