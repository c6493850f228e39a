#include "drivers/mx_mw/mx/mx_outputs.h"

#include "drivers/kit/device_jobs.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/mx_mw/mx/mx_settings.h"
#include "drivers/mx_mw/mx/mx_unit.h"

#include <QScopeGuard>

namespace {

struct OutputValue {
    int channel = 0;
    double value = 0;
    int range = 0; ///< Of an analog output; 0: not known.
};

struct OutputValues {
    bool isAnalog = false;
    std::vector<OutputValue> values;
};

int ChannelOf(const std::vector<unsigned>& channels, int number)
{
    return number >= 0 && number < std::ssize(channels) ? static_cast<int>(channels[number]) : 0;
}

OutputValues TakeValues(const MXDeviceConfig& settings, DeviceOutputInfo& job)
{
    OutputValues taken{.isAnalog = job.kind == DeviceOutputInfo::Kind::Analog};
    if (!taken.isAnalog) {
        for (; const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job); ++job.position) {
            if (const int channel = ChannelOf(settings.digitalOutputs, output->outputNumber); channel != 0)
                taken.values.push_back({channel, output->on ? 1.0 : 0.0});
        }
        return taken;
    }
    while (const AnalogOutputItem* item = CurrentAnalogItem(job)) {
        if (const int channel = ChannelOf(settings.analogOutputs, item->outputNumber); channel != 0) {
            taken.values.push_back({channel, item->value, item->outputKind});
            ++job.position;
        } else {
            // Taken out, so that it does not count as sent.
            job.analog.erase(job.analog.begin() + job.position);
        }
    }
    return taken;
}

bool WriteRelays(MXUnit& unit, const std::vector<OutputValue>& values)
{
    ZelkMxDigitalOutputs outputs{};
    if (!unit.Call(&ZelkMxFunctions::getDigitalOutputs, &outputs))
        return false;
    for (const OutputValue& output : values) {
        outputs.isSet[output.channel - 1] = 1;
        outputs.isOn[output.channel - 1] = output.value != 0;
    }
    return unit.Call(&ZelkMxFunctions::setDigitalOutputs, &outputs);
}

bool WriteAnalogValues(MXUnit& unit, const std::vector<OutputValue>& values)
{
    ZelkMxAnalogOutputs outputs{};
    ZelkMxConfig config{};
    // Nobody may have read the ranges since the outputs were listed.
    const bool knowsRanges = std::ranges::find(values, 0, &OutputValue::range) == values.end();
    if ((!knowsRanges && !unit.Call(&ZelkMxFunctions::getConfig, &config)) ||
        !unit.Call(&ZelkMxFunctions::getAnalogOutputs, &outputs))
        return false;
    for (const OutputValue& output : values) {
        const int range = knowsRanges ? output.range : config.channels[output.channel - 1].range;
        outputs.isSet[output.channel - 1] = 1;
        outputs.values[output.channel - 1] = MXUnit::Functions()->toOutputValue(output.value, range);
    }
    return unit.Call(&ZelkMxFunctions::setAnalogOutputs, &outputs);
}

bool WriteValues(const DriverCall& call, const OutputValues& outputs)
{
    if (outputs.values.empty())
        return true;
    MXUnit& unit = MXUnit::Of(call.index);
    // A measurement restores its connection itself.
    const bool isMeasured = call.device.inUse;
    if (!isMeasured && unit.Connect(call.device) != 0)
        return false;
    const auto disconnect = qScopeGuard([&] {
        if (!isMeasured)
            unit.Disconnect();
    });
    return outputs.isAnalog ? WriteAnalogValues(unit, outputs.values) : WriteRelays(unit, outputs.values);
}

} // namespace

OutputProgress MXOutputWriter::Step(const DriverCall& call, DeviceOutputInfo& job)
{
    if (std::exchange(job.awaitingAnswer, false))
        return m_isWritten ? OutputProgress::Finished : OutputProgress::Failed;
    const auto& settings = DriverWithSettings<MXDeviceConfig>::SettingsOf(call.own);
    m_isWritten = false;
    job.awaitingAnswer = StartDeviceJob(
        call.index, [this, values = TakeValues(settings, job)](const DriverCall& jobCall, const std::stop_token&) {
            m_isWritten = WriteValues(jobCall, values);
            return m_isWritten.load();
        });
    return OutputProgress::Running;
}
