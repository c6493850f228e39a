// How the instruments of this family measure, and what they are told for it.

#include "drivers/cards/common_functions.h"
#include "drivers/ke2700/ke2700_settings.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

const MeasuringChoices Cycles{{"0.002", "0.002"}, {"0.005", "0.005"}, {"0.01", "0.01"}, {"0.02", "0.02"},
                              {"0.05", "0.05"},   {"0.1", "0.1"},     {"0.2", "0.2"},   {"0.5", "0.5"},
                              {"1", "1"},         {"2", "2"},         {"5", "5"},       {"10", "10"},
                              {"20", "20"},       {"50", "50"}};
const MeasuringChoices Bandwidths{{"BW: Slow", "3"}, {"BW: Medium", "30"}, {"BW: Fast", "300"}};
const MeasuringChoices Apertures{{"0.01s", "0.01"}, {"0.02s", "0.02"}, {"0.05s", "0.05"}, {"0.1s", "0.1"},
                                 {"0.2s", "0.2"},   {"0.5s", "0.5"},   {"1s", "1"}};
const MeasuringChoices DirectVoltages{{"Auto", ":AUTO ON"}, {"100 mV", " 0.1"}, {"1 V", " 1"},
                                      {"10 V", " 10"},      {"100 V", " 100"},  {"300 V", " 1000"}};
const MeasuringChoices AlternatingVoltages{{"Auto", ":AUTO ON"}, {"100 mV", " 0.1"}, {"1 V", " 1"},
                                           {"10 V", " 10"},      {"100 V", " 100"},  {"300 V", " 750"}};
const MeasuringChoices Thresholds{{"100mV", " 0.1"}, {"1V", " 1"}, {"10V", " 10"}, {"100V", " 100"}, {"750V", " 750"}};
const MeasuringChoices RtdTypes{
    {"PT100", "PT100"}, {"D100", "D100"}, {"F100", "F100"}, {"PT3916", "PT3916"}, {"PT385", "PT385"}};
const MeasuringChoices Thermistors{{"2252", "2252"}, {"5000", "5000"}, {"10000", "10000"}};

/// The 2750 has smaller ranges as well.
MeasuringChoices Resistances(const MeasuringChoices& smallRanges = {})
{
    MeasuringChoices choices{{"Auto", ":AUTO ON"}};
    choices.insert(choices.end(), smallRanges.begin(), smallRanges.end());
    choices.insert(choices.end(), {{"100 Ohm", " 100"},
                                   {"1KOhm", " 1000"},
                                   {"10KOhm", " 10000"},
                                   {"100KOhm", " 100000"},
                                   {"1MOhm", " 1e+06"},
                                   {"10MOhm", " 1e+07"},
                                   {"100MOhm", " 1e+08"}});
    return choices;
}

bool IsFiltered(const CardChannel& channel)
{
    return channel.averaging != 0;
}

/// Only at the highest bandwidth does the integration time count.
bool IsFast(const CardChannel& channel)
{
    return channel.time == std::ssize(Bandwidths) - 1;
}

bool HasExternalJunction(const CardChannel&)
{
    return Startup()->deviceMode.Has(DeviceMode::ExternalReferenceJunction);
}

/// On the four lowest ranges.
bool CanBeDry(const CardChannel& channel)
{
    constexpr int LastRange = 4;
    return channel.range >= 1 && channel.range <= LastRange;
}

CardFamily MakeFamily(bool is2750)
{
    const auto resistances = is2750 ? Resistances({{"10 Ohm", " 10"}}) : Resistances();
    const auto fourWireResistances = is2750 ? Resistances({{"1 Ohm", " 1"}, {"10 Ohm", " 10"}}) : Resistances();
    std::vector<MeasuringCommand> fourWireCommands{{":SENSe:FUNCTion 'FRESISTANCE',(@{n})"},
                                                   {":SENSe:FRESISTANCE:RANGe{range},(@{n})"},
                                                   {":SENSe:FRESISTANCE:NPLC {time},(@{n})"},
                                                   {":SENSe:FRESISTANCE:OCOM {oc},(@{n})"}};
    if (is2750)
        fourWireCommands.push_back({":SENSe:FRESISTANCE:DCIR {dry},(@{n})"});
    fourWireCommands.push_back({":SENS:FRES:AVER:COUN {average}", IsFiltered});
    fourWireCommands.push_back({":SENS:FRES:AVER:STAT ON,(@{n})", IsFiltered});

    CardFamily family{
        .models = {{"-----"},
                   {.name = "7700", .channels = 22, .currentInputs = 2},
                   {.name = "7701", .channels = 32},
                   {.name = "7702", .channels = 42, .currentInputs = 2},
                   {.name = "7703", .channels = 32},
                   {.name = "7706", .channels = 20},
                   {.name = "7707", .channels = 10},
                   {.name = "7708", .channels = 40},
                   {.name = "7710", .channels = 20},
                   {.name = "7705"}},
        .voltageFunctions = {{.name = "SKIP"},
                             {.name = "DC-Volt",
                              .ranges = DirectVoltages,
                              .times = Cycles,
                              .commands = {{":SENSe:FUNCTion 'VOLTage:DC',(@{n})"},
                                           {":SENSe:VOLTage:DC:RANGe{range},(@{n})"},
                                           {":SENSe:VOLTage:DC:NPLC {time},(@{n})"},
                                           {":SENS:VOLT:DC:AVER:COUN {average}", IsFiltered},
                                           {":SENS:VOLT:DC:AVER:STAT ON,(@{n})", IsFiltered}},
                              .hasAveraging = true},
                             {.name = "AC-Volt",
                              .ranges = AlternatingVoltages,
                              .times = Bandwidths,
                              .commands = {{":SENSe:FUNCTion 'VOLTage:AC',(@{n})"},
                                           {":SENSe:VOLTage:AC:RANGe{range},(@{n})"},
                                           {":SENSe:VOLT:AC:DET:BAND {time},(@{n})"},
                                           {":SENS:VOLT:AC:AVER:COUN {average}", IsFiltered},
                                           {":SENS:VOLT:AC:AVER:STAT ON,(@{n})", IsFiltered},
                                           {":SENSe:VOLTage:AC:NPLC 1,(@{n})", IsFast}},
                              .hasAveraging = true,
                              .firstTime = 0},
                             {.name = "Ohm-2",
                              .ranges = resistances,
                              .times = Cycles,
                              .commands = {{":SENSe:FUNCTion 'RESISTANCE',(@{n})"},
                                           {":SENSe:RESISTANCE:RANGe{range},(@{n})"},
                                           {":SENSe:RESISTANCE:NPLC {time},(@{n})"},
                                           {":SENS:RES:AVER:COUN {average}", IsFiltered},
                                           {":SENS:RES:AVER:STAT ON,(@{n})", IsFiltered}},
                              .hasAveraging = true},
                             {.name = "Ohm-4",
                              .ranges = fourWireResistances,
                              .times = Cycles,
                              .commands = fourWireCommands,
                              .isFourWire = true,
                              .hasAveraging = true,
                              .hasOffsetCompensation = true,
                              .hasDryCircuit = is2750 ? CanBeDry : nullptr},
                             {.name = "RTD",
                              .ranges = RtdTypes,
                              .times = Cycles,
                              .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN FRTD,(@{n})"},
                                           {":SENSe:TEMP:FRTD:TYPE {range},(@{n})"},
                                           {":SENSe:TEMP:NPLC {time},(@{n})"},
                                           {":SENS:TEMP:AVER:COUN {average}", IsFiltered},
                                           {":SENS:TEMP:AVER:STAT ON,(@{n})", IsFiltered}},
                              .isFourWire = true,
                              .hasAveraging = true},
                             {.name = "TC",
                              .ranges = ThermocoupleTypes(),
                              .times = Cycles,
                              .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN TC,(@{n})"},
                                           {":SENSe:TEMP:TC:TYPE {range},(@{n})"},
                                           {":SENSe:TEMP:NPLC {time},(@{n})"},
                                           {":SENS:TEMP:AVER:COUN {average}", IsFiltered},
                                           {":SENS:TEMP:AVER:STAT ON,(@{n})", IsFiltered},
                                           {":SENSe:TEMP:TC:RJUN:RSEL EXT,(@{n})", HasExternalJunction}},
                              .hasAveraging = true},
                             {.name = "FREQ",
                              .ranges = Thresholds,
                              .times = Apertures,
                              .commands = {{":SENSe:FUNCTion 'FREQ',(@{n})"},
                                           {"SENS:FREQ:THR:VOLT:RANGE{range},(@{n})"},
                                           {"SENS:FREQ:APER {time},(@{n})"}}},
                             {.name = "Therm",
                              .ranges = Thermistors,
                              .times = Cycles,
                              .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN THER,(@{n})"},
                                           {":SENSe:TEMP:THER {range},(@{n})"},
                                           {":SENSe:TEMP:NPLC {time},(@{n})"},
                                           {":SENS:TEMP:AVER:COUN {average}", IsFiltered},
                                           {":SENS:TEMP:AVER:STAT ON,(@{n})", IsFiltered}},
                              .hasAveraging = true}},
        .currentFunctions = MakeCurrentFunctions(Cycles, Bandwidths, true),
        .options = CardOption::Averaging,
        .firstTime = 6};
    if (is2750)
        family.options.Set({CardOption::DryCircuit, CardOption::DryCircuitsTogether});
    return family;
}

} // namespace

const CardFamily& KE2700Family(DeviceType type)
{
    static const CardFamily family = MakeFamily(false);
    static const CardFamily family2750 = MakeFamily(true);
    return type == DeviceType::KE2750 ? family2750 : family;
}

const QByteArrayList& KE2700FilterFunctions()
{
    static const QByteArrayList functions{"SENSE:VOLT:DC", "SENSE:VOLT:AC", "SENSE:CURR:DC", "SENSE:CURR:AC",
                                          "SENSE:RES",     "SENSE:FRES",    "SENSE:TEMP"};
    return functions;
}

QString GetKE2700ChannelUnit(const KE2700SetupInfo& settings, const CardChannel& channel)
{
    if (!channel.IsMeasured())
        return "SKIP";
    if (channel.isCurrentInput)
        return "A";
    const QString temperature = QStringList{"°C", "°F", "K"}.value(settings.temperatureUnit);
    const QStringList units{"SKIP", "V", "V", "Ohm", "Ohm", temperature, temperature, "Hz", temperature};
    return units.value(channel.function);
}
