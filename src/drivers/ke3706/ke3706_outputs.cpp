#include "drivers/ke3706/ke3706_outputs.h"

#include "drivers/ke3706/ke3706_driver.h"
#include "drivers/kit/io_points.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/io_lists/io_lists.h"

namespace {

constexpr int LineCount = 14;
constexpr int RelayCard = 6;
constexpr int RelaysPerCard = 32;
constexpr int NumbersPerSlot = 1000;
/// The instrument takes no longer lines.
constexpr qsizetype LongestRelayLists = 100;
constexpr double LeastAnswerSeconds = 2;

enum class OutputKind : int {
    Line = 0,
    Relay = 1,
};

bool IsRelay(const DigitalSwitch& output)
{
    return output.outputKind == static_cast<int>(OutputKind::Relay);
}

/// The port is written as a whole, so lines that need no change get their state again.
int StatesOfLines(const DigitalOutputGroup& group)
{
    int states = 0;
    const auto list = DigitalOutputList();
    for (int position = 0; position < group.count; ++position) {
        const DigitalOutputInfo* output = list.Find(group.first + position);
        if (output && output->outputKind == static_cast<int>(OutputKind::Line) && TestBit(group.states, position))
            states |= 1 << output->outputNumber;
    }
    return states;
}

/// "1001:1004,1010"
class RelayRuns {
public:
    void Add(int number)
    {
        if (number != m_last + 1)
            Begin(number);
        m_last = number;
    }
    QByteArray Text() const
    {
        QByteArray text = m_text;
        if (m_last > m_first)
            text += ':' + QByteArray::number(m_last);
        return text;
    }

private:
    void Begin(int number)
    {
        m_text = Text();
        m_text += (m_text.isEmpty() ? "" : ",") + QByteArray::number(number);
        m_first = m_last = number;
    }

    QByteArray m_text;
    int m_first = 0;
    int m_last = 0;
};

QByteArray LineCommand(DeviceOutputInfo& job)
{
    for (std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job); output && !IsRelay(*output);
         output = CurrentDigitalSwitch(job))
        ++job.position;
    return FormatBytes("digio.writeport(%d)", StatesOfLines(job.digital));
}

QByteArray RelayCommand(DeviceOutputInfo& job)
{
    RelayRuns closed;
    RelayRuns opened;
    while (closed.Text().size() + opened.Text().size() <= LongestRelayLists) {
        const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job);
        if (!output || !IsRelay(*output))
            break;
        (output->on ? closed : opened).Add(output->outputNumber);
        ++job.position;
    }
    QByteArrayList commands;
    if (const QByteArray list = closed.Text(); !list.isEmpty())
        commands += "channel.close(\"" + list + "\")";
    if (const QByteArray list = opened.Text(); !list.isEmpty())
        commands += "channel.open(\"" + list + "\")";
    return commands.join("\r\n");
}

/// Back to the front panel, when the device was opened for its outputs alone and this was the last of them.
void ReleaseSerialDevice(const DriverCall& call)
{
    if (!call.device.inUse && IsSerialDevice(call.index) && call.device.digitalOutputs.size() == 1)
        StringToDevice(call.index, "SYSTEM:LOCAL\r\n");
}

} // namespace

void ListKE3700DigitalOutputs(const DriverCall& call)
{
    for (int line = 0; line < LineCount; ++line)
        RegisterDigitalOutput(MakeDigitalOutput(call.index, line));
    const auto& cards = KE3700Driver::SettingsOf(call.own).cards;
    for (int slot = 1; slot <= std::ssize(cards); ++slot) {
        for (int relay = 1; cards[slot - 1].type == RelayCard && relay <= RelaysPerCard; ++relay) {
            DigitalOutputInfo output = MakeDigitalOutput(call.index, slot * NumbersPerSlot + relay);
            output.name = Format("%s: R%d%03d", call.device.name, slot, relay);
            output.outputKind = static_cast<int>(OutputKind::Relay);
            RegisterDigitalOutput(output);
        }
    }
}

QByteArray KE3700OutputWriter::TakeCommand(const DriverCall& call, DeviceOutputInfo& job)
{
    QByteArray command;
    if (job.kind == DeviceOutputInfo::Kind::Analog) {
        if (const AnalogOutputItem* item = CurrentAnalogItem(job)) {
            command = FormatBytes("OUTP:VOLT %1.3f,(@%d)", item->value, item->outputNumber);
            ++job.position;
        }
    } else if (const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job)) {
        command = IsRelay(*output) ? RelayCommand(job) : LineCommand(job);
    }
    if (command.isEmpty()) {
        ReleaseSerialDevice(call);
        return {};
    }
    return command + "\r\n*IDN?";
}

double KE3700OutputWriter::AnswerTimeout(const DriverCall& call)
{
    return std::max<double>(call.device.timeout, LeastAnswerSeconds);
}
