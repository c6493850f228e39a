#include "drivers/ke2700/ke2700_outputs.h"

#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/kit/io_points.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/io_lists/digital_outputs.h"

namespace {

constexpr int MainOutputCount = 5;
constexpr int RelayCount = 40;
constexpr int WordOutputCount = 16;
constexpr int AnalogOutputCount = 2;
constexpr int FirstAnalogChannel = 23;
constexpr int WordPort = 21;
constexpr int NumbersPerSlot = 100;
constexpr qsizetype LongestRelayLists = 100;

/// `DigitalOutputInfo::outputKind`. Except for the instrument's own, an output's number is its slot times 100 and its
/// place on the card, from 1.
enum OutputKind {
    MainOutput = 0,
    RelayOutput = 1,
    WordOutput = 2,
    PortOutput = 3,
};

struct OutputState {
    int number = 0;
    bool changes = false;
    bool on = false;
};

/// Of one kind and, except for the instrument's own, of one slot (from 1).
std::vector<OutputState> StatesOf(const DeviceOutputInfo& job, OutputKind kind, int slot)
{
    std::vector<OutputState> states;
    const auto list = DigitalOutputList();
    for (int position = 0; position < job.digital.count; ++position) {
        const DigitalOutputInfo* output = list.Find(job.digital.first + position);
        if (output && output->outputKind == kind && output->outputNumber / NumbersPerSlot == slot)
            states.push_back(
                {output->outputNumber, TestBit(job.digital.setMask, position), TestBit(job.digital.states, position)});
    }
    return states;
}

/// Nothing when no output changes.
std::optional<std::uint32_t> ChangedWord(const std::vector<OutputState>& states)
{
    std::uint32_t word = 0;
    for (std::size_t bit = 0; bit < states.size(); ++bit)
        word |= std::uint32_t{states[bit].on} << bit;
    return std::ranges::any_of(states, &OutputState::changes) ? std::optional(word) : std::nullopt;
}

/// The instrument's own outputs are switched on by a 0.
QByteArray MakeMainCommand(const DeviceOutputInfo& job)
{
    constexpr std::uint32_t AllOff = (1U << MainOutputCount) - 1;
    const std::optional<std::uint32_t> word = ChangedWord(StatesOf(job, MainOutput, 0));
    return word ? FormatBytes(":CALC3:Force:STAT on\r\n:CALC3:Force:PATT %d\r\n", ~*word & AllOff) : QByteArray();
}

/// The relays from `first` on, as far as one command holds them. Moves `first` behind those.
QByteArray MakeRelayCommand(const DeviceOutputInfo& job, int slot, int& first)
{
    std::array<QByteArray, 2> lists;
    const std::vector<OutputState> states = StatesOf(job, RelayOutput, slot);
    auto relay = std::ranges::find_if(states, [first](const OutputState& state) { return state.number >= first; });
    while (relay != states.end() && lists[0].size() + lists[1].size() <= LongestRelayLists) {
        const auto end = std::find_if(relay, states.end(), [relay](const OutputState& state) {
            return state.changes != relay->changes || state.on != relay->on;
        });
        const int last = std::prev(end)->number;
        if (relay->changes) {
            QByteArray& list = lists[relay->on];
            list += list.isEmpty() ? "" : ",";
            list += last == relay->number ? QByteArray::number(last) : FormatBytes("%d:%d", relay->number, last);
        }
        first = last + 1;
        relay = end;
    }
    QByteArray command;
    if (!lists[true].isEmpty())
        command += "ROUTE:MULTIPLE:CLOSE (@" + lists[true] + ")\r\n";
    if (!lists[false].isEmpty())
        command += "ROUTE:MULTIPLE:OPEN (@" + lists[false] + ")\r\n";
    return command;
}

/// The scan list holds the relays while it is active. It outlasts a measurement whose end the instrument has not got.
QByteArray ReleaseRelays(const DriverCall& call, const QByteArray& command)
{
    const bool isScanning = call.device.inUse;
    if (command.isEmpty() || (!isScanning && !KE2700Driver::SettingsOf(call.own).holdsRelays))
        return command;
    return "ROUT:SCAN:LSEL NONE\r\n" + command + (isScanning ? "ROUT:SCAN:LSEL INT\r\n" : "");
}

QByteArray MakeWordCommand(int slot, std::uint32_t word)
{
    return FormatBytes("OUTP:DIG:WORD %d, (@%d)\n", word, slot * NumbersPerSlot + WordPort);
}

/// The outputs take the last of the card's four ports.
QByteArray MakePortCommand(int slot, int portUse, std::uint32_t lines)
{
    const int port = slot * NumbersPerSlot + 10;
    switch (DigitalOutputBits(portUse)) {
    case 8:
        return FormatBytes("OUTPUT:DIGITAL:BYTE #H%02X,(@%d)\r\n", lines & 0xFF, port + 4);
    case 16:
        return FormatBytes("OUTPUT:DIGITAL:WORD #H%04X,(@%d)\r\n", lines & 0xFFFF, port + 3);
    case 24:
        return FormatBytes("OUTPUT:DIGITAL:BYTE #H%02X,(@%d)\r\nOUTPUT:DIGITAL:WORD #H%04X,(@%d)\r\n", lines & 0xFF,
                           port + 2, lines >> 8 & 0xFFFF, port + 3);
    case 32:
        return FormatBytes("OUTPUT:DIGITAL:DWORD #H%08X,(@%d)\r\n", lines, port + 1);
    default:
        return {};
    }
}

/// The next group of outputs, from the number in the job's position on.
QByteArray TakeDigitalCommand(const DriverCall& call, DeviceOutputInfo& job)
{
    const KE2700SetupInfo& settings = KE2700Driver::SettingsOf(call.own);
    if (job.position == 0) {
        job.position = NumbersPerSlot;
        if (const QByteArray command = MakeMainCommand(job); !command.isEmpty())
            return command;
    }
    for (int slot = job.position / NumbersPerSlot; slot <= KE2700SetupInfo::SlotCount;
         slot = job.position / NumbersPerSlot) {
        const Card& card = settings.cards[slot - 1];
        QByteArray command;
        if (card.type == RelayCard && job.position <= slot * NumbersPerSlot + RelayCount) {
            command = ReleaseRelays(call, MakeRelayCommand(job, slot, job.position));
            if (!command.isEmpty())
                return command;
        }
        job.position = (slot + 1) * NumbersPerSlot;
        const OutputKind kind = card.type == InputOutputCard ? WordOutput : PortOutput;
        const std::optional<std::uint32_t> word = ChangedWord(StatesOf(job, kind, slot));
        if (word && card.type == InputOutputCard)
            return MakeWordCommand(slot, *word);
        if (word && card.type == DigitalCard)
            return MakePortCommand(slot, card.portUse, *word);
    }
    return {};
}

QByteArray TakeAnalogCommand(DeviceOutputInfo& job)
{
    QByteArray command;
    while (const AnalogOutputItem* item = CurrentAnalogItem(job)) {
        command += FormatBytes("OUTP:VOLT %1.3f,(@%d)\r\n", item->value, item->outputNumber);
        ++job.position;
    }
    return command;
}

DeviceOutputInfo MakeJobOfOutputsOn(int deviceIndex)
{
    const auto list = DigitalOutputList();
    const auto isOwn = [deviceIndex](const DigitalOutputInfo& output) { return output.deviceIndex == deviceIndex; };
    const auto first = std::find_if(list.begin(), list.end(), isOwn);
    const auto count = static_cast<int>(std::find_if_not(first, list.end(), isOwn) - first);
    DeviceOutputInfo job;
    job.digital = {static_cast<int>(first - list.begin()), count, AllocBitBuffer(count), AllocBitBuffer(count)};
    for (int position = 0; position < count; ++position) {
        const bool on = IsDigitalOutputSet(first[position].name);
        SetBit(job.digital.states, position, on);
        SetBit(job.digital.setMask, position, on);
    }
    return job;
}

void AddOutputs(const DriverCall& call, OutputKind kind, char letter, int slot, int count)
{
    for (int place = 1; place <= count; ++place) {
        DigitalOutputInfo output = MakeDigitalOutput(call.index, slot * NumbersPerSlot + place);
        output.name = Format("%s: %c%d%02d", call.device.name, letter, slot, place);
        output.outputKind = kind;
        RegisterDigitalOutput(output);
    }
}

} // namespace

DeviceStatus ListKE2700DigitalOutputs(const DriverCall& call, const KE2700SetupInfo& settings)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    for (int output = 0; output < MainOutputCount; ++output)
        RegisterDigitalOutput(MakeDigitalOutput(call.index, output));
    for (int slot = 1; slot <= KE2700SetupInfo::SlotCount; ++slot) {
        const Card& card = settings.cards[slot - 1];
        if (card.type == InputOutputCard)
            AddOutputs(call, WordOutput, 'D', slot, WordOutputCount);
        else if (card.type == DigitalCard)
            AddOutputs(call, PortOutput, 'D', slot, DigitalOutputBits(card.portUse));
        else if (card.type == RelayCard)
            AddOutputs(call, RelayOutput, 'R', slot, RelayCount);
    }
    return DEV_STATUS_CONTINUE;
}

DeviceStatus ListKE2700AnalogOutputs(const DriverCall& call, const KE2700SetupInfo& settings)
{
    call.own.analogOutputCount = 0;
    for (int slot = 1; call.device.active && slot <= KE2700SetupInfo::SlotCount; ++slot) {
        if (settings.cards[slot - 1].type != InputOutputCard)
            continue;
        for (int output = 0; output < AnalogOutputCount; ++output, ++call.own.analogOutputCount)
            AddAnalogOutput(MakeAnalogOutput(call.index, slot * NumbersPerSlot + FirstAnalogChannel + output,
                                             Format("A%d%02d", slot, output + 1)));
    }
    return DEV_STATUS_CONTINUE;
}

void ResetKE2700DigitalOutputs(int index, const KE2700SetupInfo& settings)
{
    for (int slot = 1; slot <= KE2700SetupInfo::SlotCount; ++slot) {
        const Card& card = settings.cards[slot - 1];
        if (card.type == InputOutputCard)
            StringToDevice(index, MakeWordCommand(slot, 0));
        else if (card.type == DigitalCard)
            StringToDevice(index, MakePortCommand(slot, card.portUse, 0));
    }
}

void RestoreKE2700DigitalOutputs(const DriverCall& call)
{
    DeviceOutputInfo job = MakeJobOfOutputsOn(call.index);
    for (QByteArray command = TakeDigitalCommand(call, job); !command.isEmpty();
         command = TakeDigitalCommand(call, job))
        StringToDevice(call.index, command);
}

QByteArray KE2700OutputWriter::TakeCommand(const DriverCall& call, DeviceOutputInfo& job)
{
    const QByteArray command =
        job.kind == DeviceOutputInfo::Kind::Analog ? TakeAnalogCommand(job) : TakeDigitalCommand(call, job);
    // Its error queue says whether it took that, once it holds no older errors.
    if (!command.isEmpty())
        return "STAT:QUE:CLEAR\r\n" + command + "STAT:QUE?";
    if (!call.device.inUse && call.device.interfaceType == InterfaceType::COMPORT)
        StringToDevice(call.index, "SYSTEM:LOCAL\r\n");
    return {};
}

double KE2700OutputWriter::AnswerTimeout(const DriverCall& call)
{
    constexpr double LeastSeconds = 2;
    return std::max(call.device.timeout.load(), LeastSeconds);
}
