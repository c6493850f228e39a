#include "drivers/w750/w750_layout.h"

#include "common/format.h"
#include "drivers/kit/device_channels.h"
#include "drivers/w750/w750_driver.h"
#include "engine/devices/table/device_table.h"

#include <map>

namespace {

constexpr int BitsPerWord = 16;
constexpr int Phases = 3;

const QStringList& PowerNames(int moduleNumber)
{
    static const QStringList few{"U", "I", "P", "E"};
    static const QStringList all{"U", "I", "P", "E", "RP", "AP", "F", "CP"};
    return moduleNumber == W750Module::PowerMeter493 ? few : all;
}

/// Goes through the modules in slot order.
class LayoutPass {
public:
    explicit LayoutPass(W750DeviceInfo& settings)
        : m_settings(settings), m_scalingsBefore(std::exchange(settings.userScalings, {})),
          m_scalingsAreNamed(!m_scalingsBefore.empty() && !m_scalingsBefore.front().name.isEmpty()),
          m_modulesAreNamed(std::ranges::any_of(
              settings.modules, [](const W750ModuleInfo& module) { return !module.channelNames.isEmpty(); }))
    {
    }

    void Run()
    {
        Clear();
        if (!m_settings.markersOnly) {
            for (std::size_t i = 0; i < m_settings.modules.size(); ++i)
                AddModule(static_cast<int>(i), m_settings.modules[i]);
        }
        m_settings.inputWords += (m_digitalInputs + BitsPerWord - 1) / BitsPerWord;
        for (const auto* group : {&m_analogModules, &m_digitalInputModules, &m_analogOutputModules, &m_outputModules})
            m_settings.moduleOrder.insert(m_settings.moduleOrder.end(), group->begin(), group->end());
        for (int marker = 1; marker <= m_settings.markerCount; ++marker)
            AddScaling(Format("M%d", marker), Format("M%d", marker));
    }

private:
    void Clear()
    {
        m_settings.inputWords = 0;
        m_settings.analogInputCount = 0;
        m_settings.digitalInputCount = 0;
        m_settings.counterCount = 0;
        m_settings.inputChannelCount = 0;
        m_settings.outputWords = 0;
        m_settings.digitalOutputCount = 0;
        m_settings.moduleOrder.clear();
        m_settings.clamps.clear();
    }

    void AddModule(int index, W750ModuleInfo& module)
    {
        const WagoClampInfo type = DescribeW750Module(module.identifier);
        module.kind = type.kind;
        module.channelCount = type.channelCount;
        module.rangeLow = type.rangeLow;
        module.rangeHigh = type.rangeHigh;
        const QStringList namesBefore = std::exchange(module.channelNames, {});
        module.firstChannel = m_settings.inputChannelCount;
        module.outputOffset = m_settings.outputWords;
        module.inputOffset = m_settings.inputWords;
        AddChannels(index, module);
        m_settings.inputChannelCount += module.InputCount();
        for (int i = 0; IsAnalogChannelKind(module.kind) && i < module.channelNames.size(); ++i)
            AddScaling(module.channelNames[i], m_modulesAreNamed ? namesBefore.value(i) : module.channelNames[i]);
    }

    void AddChannels(int index, W750ModuleInfo& module)
    {
        switch (module.kind) {
        case W750_KIND_ANALOG_INPUT:
            return AddAnalogInputs(index, module, "AI", 0);
        case W750_KIND_HART:
            return AddAnalogInputs(index, module, "AI", 6);
        case W750_KIND_DALI:
            return AddAnalogInputs(index, module, "DALI", 3);
        case W750_KIND_VIBRATION_CLAMP:
            AddVibrationNames(module);
            m_settings.analogInputCount += 8;
            return AddWords(m_analogModules, index, module.InputWords());
        case W750_KIND_COUNTER:
            if (module.identifier == W750Module::FrequencyCounter && module.variant == TwoCounters)
                ++module.channelCount;
            AddNames(module, "CI", module.channelCount);
            m_settings.counterCount += module.channelCount;
            return AddWords(m_analogModules, index, module.InputWords());
        case W750_KIND_POWER_CLAMP:
            return AddPowerMeter(index, module);
        case W750_KIND_DIGITAL_INPUT:
            return AddDigitalChannels(m_digitalInputModules, index, module, module.channelCount, 0);
        case W750_KIND_DIGITAL_IN_OUT:
            return AddDigitalChannels(m_digitalInputModules, index, module, module.channelCount / 2,
                                      module.channelCount / 2);
        case W750_KIND_DIGITAL_OUTPUT:
            return AddDigitalChannels(m_outputModules, index, module, 0, module.channelCount);
        case W750_KIND_ANALOG_OUTPUT:
            AddNames(module, "AO", module.channelCount);
            return AddWords(m_analogOutputModules, index, module.channelCount);
        case W750_KIND_UNKNOWN:
        case W750_KIND_PASSIVE:
        case W750_KIND_INTERFACE:
            break;
        }
    }

    void AddWords(std::vector<unsigned>& group, int index, int outputWords)
    {
        group.push_back(index);
        m_settings.inputWords += m_settings.modules[index].InputWords();
        m_settings.outputWords += outputWords;
    }

    void AddAnalogInputs(int index, W750ModuleInfo& module, const char* prefix, int outputWords)
    {
        AddNames(module, prefix, module.channelCount);
        m_settings.analogInputCount += module.channelCount;
        AddWords(m_analogModules, index, outputWords);
    }

    void AddDigitalChannels(std::vector<unsigned>& group, int index, W750ModuleInfo& module, int inputs, int outputs)
    {
        AddNames(module, "DI", inputs);
        AddNames(module, "DO", outputs);
        m_digitalInputs += inputs;
        m_settings.digitalInputCount += inputs;
        m_settings.digitalOutputCount += outputs;
        group.push_back(index);
    }

    void AddPowerMeter(int index, W750ModuleInfo& module)
    {
        const auto earlier = static_cast<int>(m_settings.clamps.size());
        for (int phase = Phases * earlier + 1; phase <= Phases * (earlier + 1); ++phase) {
            for (const QString& quantity : PowerNames(module.identifier))
                module.channelNames += quantity + QString::number(phase);
        }
        m_settings.clamps.push_back(
            {.moduleIndex = index, .moduleNumber = module.identifier, .variant = module.variant});
        AddWords(m_analogModules, index, module.InputWords());
    }

    void AddVibrationNames(W750ModuleInfo& module)
    {
        for (int sensor = 0; sensor < module.channelCount / 3; ++sensor) {
            ++m_vibrationSensors;
            for (const char* quantity : {"Vib%d", "Cpt%d", "Peak%d"})
                module.channelNames += Format(quantity, m_vibrationSensors);
        }
    }

    void AddNames(W750ModuleInfo& module, const char* prefix, int count)
    {
        int& last = m_lastNumbers[prefix];
        for (; count > 0; --count)
            module.channelNames += prefix + QString::number(++last);
    }

    /// A scaling moves with its module when others are inserted or deleted before it. Those of a file have no names
    /// yet.
    void AddScaling(const QString& name, const QString& nameBefore)
    {
        const auto found = m_scalingsAreNamed
                               ? std::ranges::find(m_scalingsBefore, nameBefore, &DeviceScalingInfo::name)
                               : m_scalingsBefore.begin() +
                                     std::min(std::ssize(m_settings.userScalings), std::ssize(m_scalingsBefore));
        m_settings.userScalings.push_back(found == m_scalingsBefore.end() ? DeviceScalingInfo() : *found);
        m_settings.userScalings.back().name = name;
    }

    W750DeviceInfo& m_settings;
    const std::vector<DeviceScalingInfo> m_scalingsBefore;
    const bool m_scalingsAreNamed;
    const bool m_modulesAreNamed;         ///< A list that was just read is not, and its scalings stay with the names.
    std::map<QString, int> m_lastNumbers; ///< By the prefix of the names.
    int m_vibrationSensors = 0;
    int m_digitalInputs = 0;
    std::vector<unsigned> m_analogModules;
    std::vector<unsigned> m_digitalInputModules;
    std::vector<unsigned> m_analogOutputModules;
    std::vector<unsigned> m_outputModules;
};

bool IsThermometer(int moduleNumber)
{
    constexpr std::array Thermometers{450, 451, 458, 460, 461, 462, 463, 464, 469, 498};
    return std::ranges::count(Thermometers, moduleNumber) > 0;
}

bool IsCurrentInput(int moduleNumber)
{
    constexpr std::array CurrentInputs{452, 453, 454, 455, 465, 466, 471, 472, 474, 480, 482, 492};
    return std::ranges::count(CurrentInputs, moduleNumber) > 0;
}

struct Unit {
    const char* text = "";
    int decimals = 4;
};

Unit PowerUnit(int moduleNumber, int position)
{
    constexpr std::array Units{Unit{"V", 1},   Unit{"A", 3},  Unit{"W", 3},  Unit{"kWh", 3},
                               Unit{"var", 3}, Unit{"VA", 3}, Unit{"Hz", 1}, Unit{"", 3}};
    return Units.at(position % PowerNames(moduleNumber).size());
}

Unit UnitOf(const W750ModuleInfo& module, int position)
{
    switch (module.kind) {
    case W750_KIND_COUNTER:
        if (module.identifier == W750Module::FrequencyCounter && module.variant == FrequencyMeter)
            return {module.option[0] == 0 ? "Hz" : "KHz", 2};
        return {"", 0};
    case W750_KIND_POWER_CLAMP:
        return PowerUnit(module.identifier, position);
    case W750_KIND_VIBRATION_CLAMP:
        return position % 3 == 0 ? Unit{"mm/s", 1} : Unit{"dBsv", 0};
    case W750_KIND_ANALOG_INPUT:
    case W750_KIND_HART:
        if (IsThermometer(module.identifier)) {
            const bool fine = module.identifier == W750Module::FineRangeThermometer && position < module.option[0];
            return {"°C", fine ? 2 : 1};
        }
        return {IsCurrentInput(module.identifier) ? "mA" : "V"};
    default:
        return {};
    }
}

class ChannelTable {
public:
    ChannelTable(const DriverCall& call, W750DeviceInfo& settings) : m_table(call.own.channelInfo), m_settings(settings)
    {
        m_table.clear();
    }

    void Add(const QString& name, const QString& unit, int decimals)
    {
        DeviceChannelInfo& channel = m_table.emplace_back(MakeChannelInfo(name, unit));
        channel.decimals = decimals;
    }

    /// The next one in the list. Scalings that are off count too.
    void ApplyUserScaling()
    {
        if (m_scaling >= m_settings.userScalings.size())
            return;
        DeviceScalingInfo& entry = m_settings.userScalings[m_scaling++];
        entry.driverValue = static_cast<int>(m_table.size()) - 1;
        if (W750Scaling::Of(entry).IsOn())
            ApplyW750Scaling(entry, m_table.back());
    }

private:
    std::vector<DeviceChannelInfo>& m_table;
    W750DeviceInfo& m_settings;
    std::size_t m_scaling = 0;
};

QString MathChannelName(int number)
{
    return Format("A%03d", number);
}

} // namespace

void BuildModuleLayout(W750DeviceInfo& settings)
{
    LayoutPass(settings).Run();
}

int CountDeviceChannels(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    device.channels = static_cast<int>(W750ChannelNames(W750Driver::SettingsOf(device)).size());
    return device.channels;
}

QStringList W750ChannelNames(const W750DeviceInfo& settings)
{
    QStringList names;
    if (!settings.markersOnly) {
        for (const W750ModuleInfo& module : settings.modules)
            names += module.channelNames.first(module.InputCount());
    }
    for (int marker = 1; marker <= settings.markerCount; ++marker)
        names += Format("M%d", marker);
    for (int channel = 1; settings.mathChannels && channel <= W750DeviceInfo::MathChannelCount; ++channel)
        names += MathChannelName(channel);
    return names;
}

void ApplyW750Scaling(const DeviceScalingInfo& entry, DeviceChannelInfo& channel)
{
    const W750Scaling scaling = W750Scaling::Of(entry);
    channel.rawLow = scaling.rawLow;
    channel.rawHigh = scaling.rawHigh;
    channel.scaledLow = scaling.scaledLow;
    channel.scaledHigh = scaling.scaledHigh;
    channel.decimals = entry.decimals;
    if (!entry.unit.isEmpty())
        channel.unit = entry.unit.left(MaxChannelTextLength);
}

void FillW750ChannelTable(const DriverCall& call, W750DeviceInfo& settings, const W750SetupUnits& units)
{
    ChannelTable table(call, settings);
    std::size_t position = 0;
    for (const W750ModuleInfo& module : settings.modules) {
        for (int channel = 0; !settings.markersOnly && channel < module.InputCount(); ++channel) {
            const Unit unit = UnitOf(module, channel);
            const auto setupUnit = position < units.channelUnits.size() ? units.channelUnits[position] : std::nullopt;
            ++position;
            table.Add(module.channelNames[channel], setupUnit.value_or(unit.text), unit.decimals);
            if (IsAnalogChannelKind(module.kind))
                table.ApplyUserScaling();
        }
    }
    for (int marker = 1; marker <= settings.markerCount; ++marker) {
        table.Add(Format("M%d", marker), {}, 1);
        table.ApplyUserScaling();
    }
    for (int channel = 1; settings.mathChannels && channel <= W750DeviceInfo::MathChannelCount; ++channel)
        table.Add(MathChannelName(channel), units.mathUnits.value(channel - 1), 2);
}
