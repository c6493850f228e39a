#include "drivers/modbus/modbus_outputs.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "drivers/kit/io_points.h"
#include "drivers/modbus/modbus_values.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/startup/startup_settings.h"

#include <QSet>

#include <mutex>

namespace {

constexpr int RepeatedCoilState = 2;

struct PendingValue {
    const ModbusChannelInfo* entry;
    float value;
};

/// Moves the job's position to its next value that can be written.
std::optional<PendingValue> CurrentValue(const ModbusSettings& settings, DeviceOutputInfo& job)
{
    for (;; ++job.position) {
        int number = -1;
        float value = 0;
        if (job.kind == DeviceOutputInfo::Kind::Digital) {
            const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job);
            if (!output)
                return std::nullopt;
            number = output->outputNumber;
            value = output->on;
        } else if (const AnalogOutputItem* item = CurrentAnalogItem(job)) {
            number = item->outputNumber;
            value = item->value;
        } else {
            return std::nullopt;
        }
        if (number < 0 || number >= std::ssize(settings.writeList))
            continue;
        const ModbusChannelInfo& entry = settings.writeList[number];
        if (entry.CanBeWritten() && (entry.outputKind == ModbusOutputKind::Coil || entry.format <= ModbusFormat::INT32))
            return PendingValue{&entry, value};
    }
}

/// Names an output in the message log when it first gets a number that is too large for it.
QByteArray EncodeOutput(int deviceIndex, const ModbusSettings& settings, const PendingValue& output)
{
    static std::mutex mutex;
    static QSet<QString> named;
    const ModbusChannelInfo& entry = *output.entry;
    if (!FitsModbusOutput(entry, output.value)) {
        const QString name = Format("%s: AO%d", GetDevice(deviceIndex).name, &entry - settings.writeList.data() + 1);
        const std::scoped_lock lock(mutex);
        if (!named.contains(name))
            AddDeviceMessage(MessageKind::SystemInformation,
                             Format("%s: %g does not fit into its registers and is limited", name, output.value),
                             deviceIndex);
        named += name;
    }
    return EncodeModbusValue(entry, output.value, settings.swapWords);
}

/// The program's outputs that switch the coil, too.
QStringList OutputsOfCoil(int deviceIndex, const ModbusSettings& settings, int coil)
{
    QStringList names;
    for (int number = 0; number < std::ssize(settings.writeList); ++number) {
        const ModbusChannelInfo& entry = settings.writeList[number];
        if (entry.outputKind == ModbusOutputKind::Coil && entry.address == coil)
            names += MakeDigitalOutput(deviceIndex, number).name;
    }
    return names;
}

/// The program learns of it, or it would switch its outputs back with the next other one.
void WriteBySettings(int deviceIndex, const ModbusExchange& exchange, const QStringList& outputs, bool on)
{
    using enum ModbusExchange::Verdict;
    const bool isOpen = GetDevice(deviceIndex).openState == OpenState::Open;
    const auto verdict = isOpen ? RunModbusExchange(deviceIndex, exchange).verdict : Incomplete;
    for (const QString& output : verdict == Refused ? QStringList() : outputs)
        NoteDigitalOutputPreset(output, on, verdict == Answered);
}

} // namespace

void WriteModbusPresets(int deviceIndex, const ModbusSettings& settings)
{
    for (const ModbusChannelInfo& entry : settings.writeList) {
        bool isNumber = true;
        const auto value = static_cast<float>(ParseFloatValue(entry.preset, &isNumber));
        if (entry.preset.trimmed().isEmpty() || (!isNumber && value == 0))
            continue;
        if (!entry.CanBeWritten()) {
            WriteLogLine(Format("%s: there is no output address %d", GetDevice(deviceIndex).name, entry.address));
            continue;
        }
        const QByteArray registers = EncodeOutput(deviceIndex, settings, {&entry, value});
        const bool isCoil = entry.outputKind == ModbusOutputKind::Coil;
        if (!isCoil && registers.isEmpty())
            continue;
        const ModbusFraming framing = ModbusFraming::Of(deviceIndex);
        const int start = entry.address - 1;
        const auto number = static_cast<int>(&entry - settings.writeList.data());
        WriteBySettings(deviceIndex,
                        isCoil ? ModbusExchange::WriteCoil(framing, start, value != 0)
                               : ModbusExchange::WriteRegisters(framing, 0, start, registers),
                        {MakeDigitalOutput(deviceIndex, number).name}, value != 0);
    }
}

void WriteModbusCoilList(int deviceIndex, const ModbusSettings& settings, const QString& list, CoilSelection selection)
{
    for (const QByteArray& element : list.toLatin1().split(';')) {
        int coil = 0;
        int state = 1;
        NumberScanner(element).ReadList(',', coil, state);
        const QStringList outputs = OutputsOfCoil(deviceIndex, settings, coil);
        const bool isDue = selection == CoilSelection::All ||
                           (state == RepeatedCoilState && std::ranges::none_of(outputs, IsDigitalOutputSwitchedOff));
        if (coil <= 0 || !isDue)
            continue;
        const bool on = state != 0;
        const ModbusFraming framing = ModbusFraming::Of(deviceIndex);
        WriteBySettings(deviceIndex, ModbusExchange::WriteCoil(framing, coil - 1, on), outputs, on);
    }
}

std::optional<ModbusExchange> TakeModbusOutputFrame(int deviceIndex, const ModbusSettings& settings,
                                                    DeviceOutputInfo& job)
{
    std::optional<PendingValue> next = CurrentValue(settings, job);
    if (!next)
        return std::nullopt;
    const ModbusFraming framing = ModbusFraming::Of(deviceIndex);
    const int start = next->entry->address - 1;
    if (next->entry->outputKind == ModbusOutputKind::Coil) {
        ++job.position;
        return ModbusExchange::WriteCoil(framing, start, next->value != 0);
    }
    QByteArray run;
    const auto joins = [&](const ModbusChannelInfo& entry) {
        const qsizetype registers = run.size() / 2;
        return entry.outputKind != ModbusOutputKind::Coil && entry.address - 1 == start + registers &&
               registers + entry.RegisterCount() <= ModbusExchange::MaxWriteRegisters;
    };
    for (; next && joins(*next->entry); ++job.position, next = CurrentValue(settings, job))
        run += EncodeOutput(deviceIndex, settings, *next);
    const Flags<DeviceMode> mode = Startup()->deviceMode;
    return ModbusExchange::WriteRegisters(framing, !mode.Has(DeviceMode::ModbusTransactionIdZero), start, run,
                                          mode.Has(DeviceMode::ModbusAlwaysWriteOutputs));
}
