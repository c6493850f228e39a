#include "drivers/darwin/darwin_system.h"

#include "drivers/darwin/texts.h"

using enum DeviceType;

namespace {

constexpr int InputsPerSlot = 10;
constexpr int MathChannelsOfUnit = 30;
constexpr int MathChannelsOfSystem = 60;
constexpr int HighestUnitNumber = 9;
constexpr int UnknownInputModule = 1;
constexpr int AnyNumber = 9999;

template <class Value>
Value Limited(int number, int most)
{
    return static_cast<Value>(number >= 0 && number <= most ? number : 0);
}

int ReadModule(NumberScanner& line, bool& complete)
{
    int module = 0;
    complete = complete && line.Read(module) && line.Skip(',');
    return complete ? Limited<int>(module, static_cast<int>(DarwinModules().size()) - 1) : 0;
}

int ReadModules(NumberScanner& line, DarwinSystemInfo::Modules& modules)
{
    bool complete = true;
    for (int& module : modules)
        module = ReadModule(line, complete);
    if (!complete)
        modules = {};
    return complete;
}

void WriteModules(LocalLinesWriter& lines, const QByteArray& before, const DarwinSystemInfo::Modules& modules,
                  const QByteArray& after)
{
    QByteArray line = before;
    for (const int module : modules)
        line += FormatBytes("%d,", module);
    lines.TextLine(FromCodePage(line + after));
}

// The system's own description

/// Of the name in front of the code; a longer one counts by its beginning.
bool IsModuleName(QByteArrayView name)
{
    static constexpr std::array<QByteArrayView, 10> Names{"INPUT", "PULSE", "RELAY", "REMOTE", "OUTPUT",
                                                          "COMM",  "STRA",  "mA",    "DI",     "AC"};
    return std::ranges::any_of(Names, [name](QByteArrayView each) { return name.startsWith(each); });
}

int ModuleOfCode(unsigned code, bool isInput)
{
    const auto modules = DarwinModules();
    const auto found =
        std::find_if(modules.begin() + 1, modules.end(), [code](const DarwinModule& m) { return m.code == code; });
    if (found != modules.end())
        return static_cast<int>(found - modules.begin());
    return isInput ? UnknownInputModule : 0;
}

/// "0=INPUT  3B": the name stands behind the equals sign and the code at a fixed place. False when the slot is missing.
bool FindSlot(QByteArrayView line, int slot, int& module)
{
    constexpr int NameDistance = 2;
    constexpr int CodeDistance = 9;
    const qsizetype at = line.indexOf(QByteArray::number(slot) + '=');
    if (at < 0)
        return false;
    const QByteArrayView name = line.sliced(at + NameDistance);
    unsigned code = 0;
    if (IsModuleName(name) && at + CodeDistance < line.size() &&
        NumberScanner(line.sliced(at + CodeDistance)).ReadHex(code))
        module = ModuleOfCode(code, name.startsWith("INPUT"));
    return true;
}

void TakeUnit(QByteArrayView line, DarwinSystemInfo& system)
{
    DarwinSystemInfo::Subunit unit;
    for (int slot = 0; slot < DarwinSystemInfo::SlotCount; ++slot)
        unit.fourSlots = !FindSlot(line, slot, unit.modules[slot]);
    if (line.startsWith('I')) {
        system.mainUnitModules = unit.modules;
        system.expandable = true;
    } else if (system.subunitCount < DarwinSystemInfo::MostSubunits) {
        unit.number = line.front() - '0';
        system.subunits[system.subunitCount++] = unit;
    }
}

bool IsUnitLine(QByteArrayView line)
{
    return line.startsWith('I') || (!line.isEmpty() && line.front() >= '0' && line.front() <= '9');
}

/// "DA100-2": the digit tells the systems with subunits.
void TakeModel(const QByteArray& line, DarwinSystemInfo& system)
{
    constexpr int VariantColumn = 6;
    const auto model = std::ranges::find_if(
        DarwinTypes(), [&line](DeviceType type) { return line.startsWith(GetDeviceTypeName(type).toLatin1()); });
    system.model = model == DarwinTypes().end() ? DA100 : *model;
    const bool hasVariants = system.model == DA100 || system.model == DC100;
    system.expandable = system.model == DR232 || system.model == DR242 ||
                        (hasVariants && line.size() > VariantColumn && line[VariantColumn] == '2');
}

} // namespace

const std::vector<DeviceType>& DarwinTypes()
{
    static const std::vector<DeviceType> types{DA100, DR231, DR232, DR241, DR242, DR130, DC100};
    return types;
}

std::span<const DarwinModule> DarwinModules()
{
    using enum DarwinModuleKind;
    constexpr int PowerInputs = 6;
    static constexpr std::array Modules{
        DarwinModule{text::DarwinNoModule},
        DarwinModule{text::DarwinDU100x10, 0x3B, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU100x20, 0x39, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU100x30, 0x38, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU200x10, 0x33, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU200x20, 0x31, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU200x30, 0x30, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU300, 0x23, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU400x1p, 0x65, Input, PowerInputs},
        DarwinModule{text::DarwinDU400x3p, 0x64, Input, PowerInputs},
        DarwinModule{text::DarwinDU500x120, 0x61, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU500x350, 0x62, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU500xEXT, 0x63, Input, InputsPerSlot},
        DarwinModule{text::DarwinDU600, 0x68, Input, InputsPerSlot},
        DarwinModule{text::DarwinDT100, 0x57},
        DarwinModule{text::DarwinDT200x4, 0x5E, Relays, 4},
        DarwinModule{text::DarwinDT200x10, 0x5F, Relays, 10},
        DarwinModule{text::DarwinDT300xGPIB, 0x4F},
        DarwinModule{text::DarwinDT300xRS232, 0x4C},
        DarwinModule{text::DarwinDT300xRS422A, 0x4B},
        DarwinModule{text::DarwinDT300xEthernet, 0x4A},
        DarwinModule{text::DarwinDU700, 0x1B, Input, InputsPerSlot},
        DarwinModule{text::DarwinDT500x11, 0x50, AnalogOutputs, 10},
        DarwinModule{text::DarwinDT500x21, 0x51, AnalogOutputs, 2},
    };
    return Modules;
}

const DarwinModule& DarwinModuleOf(int type)
{
    const auto modules = DarwinModules();
    return modules[type >= 0 && type < std::ssize(modules) ? type : 0];
}

DarwinSystemInfo::DarwinSystemInfo(DeviceType type) : model(type), expandable(type == DR232 || type == DR242)
{
    subunits[0].modules[0] = 1;
    for (int number = 0; number < MostSubunits; ++number)
        subunits[number].number = number;
}

int DarwinSystemInfo::MeasuredChannels() const
{
    int channels = 0;
    for (const Subunit& unit : Subunits()) {
        for (int slot = 0; slot < unit.UsedSlots(); ++slot) {
            const DarwinModule& module = DarwinModuleOf(unit.modules[slot]);
            channels += module.kind == DarwinModuleKind::Input ? module.channels : 0;
        }
    }
    return channels;
}

int DarwinSystemInfo::MathChannels() const
{
    if (!options.Has(DarwinOption::Math))
        return 0;
    return expandable ? MathChannelsOfSystem : MathChannelsOfUnit;
}

std::vector<int> DarwinSystemInfo::AnalogOutputs() const
{
    std::vector<int> outputs;
    const auto add = [&outputs](const Modules& modules, int unit) {
        for (int slot = 0; slot < SlotCount; ++slot) {
            const DarwinModule& module = DarwinModuleOf(modules[slot]);
            for (int output = 1; module.kind == DarwinModuleKind::AnalogOutputs && output <= module.channels; ++output)
                outputs.push_back(unit * NumbersPerUnit + slot * InputsPerSlot + output);
        }
    };
    if (expandable)
        add(mainUnitModules, MainUnitNumber);
    for (const Subunit& unit : Subunits())
        add(unit.modules, unit.number);
    return outputs;
}

std::vector<int> DarwinSystemInfo::UsedAnalogOutputs() const
{
    std::vector<int> used;
    if (!AnalogOutputs().empty())
        std::ranges::copy_if(retransmissionOutputs, std::back_inserter(used), [](int output) { return output != 0; });
    return used;
}

void DarwinSystemInfo::Read(LocalLinesReader& lines)
{
    int outputCount = 0;
    int mathChannels = 0;
    int rawOptions = 0;
    int alarms = 0;
    *this = DarwinSystemInfo(model);
    if (lines.AtEnd())
        return;
    lines.TakeNumbers(expandable, subunitCount, mainUnitSoftwareRelays, outputCount);
    subunitCount = std::clamp(subunitCount, 1, MostSubunits);
    mainUnitSoftwareRelays = Limited<int>(mainUnitSoftwareRelays, SlotCount);
    const QByteArray mainLine = lines.TakeLine();
    NumberScanner mainUnit(mainLine);
    ReadModules(mainUnit, mainUnitModules);
    for (Subunit& unit : std::span(subunits).first(subunitCount)) {
        const QByteArray line = lines.TakeLine();
        NumberScanner fields(line);
        if (fields.Read(unit.number))
            fields.Skip(',');
        unit.number = Limited<int>(unit.number, HighestUnitNumber);
        if (ReadModules(fields, unit.modules))
            fields.Read(unit.softwareRelays);
        unit.softwareRelays = Limited<int>(unit.softwareRelays, SlotCount);
    }
    lines.TakeNumbers(rawOptions);
    lines.TakeNumbers(mathChannels);
    lines.TakeNumbers(alarms);
    options = Flags<DarwinOption>::FromRaw(static_cast<unsigned>(rawOptions));
    if (mathChannels != 0)
        options.Set(DarwinOption::Math);
    transmitAlarms = alarms == 1;
    for (int place = 0; place < std::min(outputCount, RetransmissionOutputCount); ++place) {
        lines.TakeNumbers(retransmissionOutputs[place]);
        retransmissionOutputs[place] = Limited<int>(retransmissionOutputs[place], AnyNumber);
    }
}

void DarwinSystemInfo::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,%d,%d,%d,0", expandable, subunitCount, mainUnitSoftwareRelays, RetransmissionOutputCount);
    WriteModules(lines, {}, mainUnitModules, {});
    for (const Subunit& unit : Subunits())
        WriteModules(lines, FormatBytes("%d,", unit.number), unit.modules, FormatBytes("%d,0,0", unit.softwareRelays));
    lines.Line("%ld", options.Raw());
    lines.Line("%d", MathChannels());
    lines.Line("%d", transmitAlarms);
    for (const int output : retransmissionOutputs)
        lines.Raw(FormatBytes("%d\n", output));
}

QString DarwinOutputName(int output)
{
    const int unit = output / DarwinSystemInfo::NumbersPerUnit;
    return Format("%c%02d", unit >= DarwinSystemInfo::MainUnitNumber ? 'I' : '0' + unit,
                  output % DarwinSystemInfo::NumbersPerUnit);
}

QStringList MakeDarwinChannelNames(const DarwinSystemInfo& system)
{
    QStringList names;
    for (const DarwinSystemInfo::Subunit& unit : system.Subunits()) {
        for (int slot = 0; slot < unit.UsedSlots(); ++slot) {
            const DarwinModule& module = DarwinModuleOf(unit.modules[slot]);
            for (int input = 1; module.kind == DarwinModuleKind::Input && input <= module.channels; ++input)
                names += Format("%d%02d", unit.number, slot * InputsPerSlot + input);
        }
    }
    for (int channel = 1; channel <= system.MathChannels(); ++channel)
        names += Format("A%02d", channel);
    return names;
}

int GetDarwinLastInputChannel(const DarwinSystemInfo& system)
{
    int last = 0;
    for (const DarwinSystemInfo::Subunit& unit : system.Subunits()) {
        for (int slot = 0; slot < unit.UsedSlots(); ++slot) {
            if (DarwinModuleOf(unit.modules[slot]).kind == DarwinModuleKind::Input)
                last = unit.number * DarwinSystemInfo::NumbersPerUnit + (slot + 1) * InputsPerSlot;
        }
    }
    return last;
}

bool IsOtherDarwinSystem(const DarwinSystemInfo& found, const DarwinSystemInfo& system)
{
    if (found.model != system.model || found.expandable != system.expandable || found.options != system.options ||
        found.subunitCount != system.subunitCount ||
        (found.expandable && found.mainUnitModules != system.mainUnitModules))
        return true;
    return !std::ranges::equal(found.Subunits(), system.Subunits(), [&found](const auto& one, const auto& other) {
        return one.modules == other.modules && (!found.expandable || one.number == other.number);
    });
}

std::optional<DarwinSystemInfo> ParseDarwinSystem(const QByteArray& text)
{
    const QByteArrayList lines = QByteArray(text).replace('\r', "").split('\n');
    const auto lineWith = [&lines](QByteArrayView word, auto from) {
        return std::find_if(from, lines.end(), [word](const QByteArray& line) { return line.contains(word); });
    };
    const auto modelKey = lineWith("MODEL", lines.begin());
    if (modelKey == lines.end() || modelKey + 1 == lines.end())
        return std::nullopt;
    DarwinSystemInfo system;
    system.subunits = {};
    system.subunitCount = 0;
    TakeModel(modelKey[1], system);

    const auto units = lineWith("----------", modelKey);
    const auto channels = lineWith("CH:", modelKey);
    for (auto line = channels; line < units && ++line < units && !line->contains(':');) {
        int count = 0;
        if (const qsizetype at = line->indexOf("MATH");
            at >= 0 && NumberScanner(QByteArrayView(*line).sliced(at + 4)).Read(count))
            system.options.Assign(DarwinOption::Math, count != 0);
    }
    const auto options = lineWith("OPTION:", modelKey);
    if (options < units) {
        const auto has = [&](QByteArrayView word) { return lineWith(word, options + 1) < units; };
        if (has("MATH"))
            system.options.Set(DarwinOption::Math);
        if (has("FLOPPY") || system.model == DC100)
            system.options.Set(DarwinOption::Floppy);
        if (has("RRJC"))
            system.options.Set(DarwinOption::Rrjc);
    }
    // Behind a heading come the units, the main one first.
    constexpr int HeadingLines = 2;
    for (auto line = units; lines.end() - line > HeadingLines; ++line) {
        if (IsUnitLine(line[HeadingLines]))
            TakeUnit(line[HeadingLines], system);
    }
    if (system.subunitCount == 0)
        return std::nullopt;
    return system;
}
