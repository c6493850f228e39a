// How this instrument measures, and what it is told for it.

#include "drivers/ke3706/ke3706_settings.h"

#include "engine/settings/startup/startup_settings.h"

namespace {

const MeasuringChoices Cycles{{"0.002", "0.002"}, {"0.005", "0.005"}, {"0.01", "0.01"}, {"0.02", "0.02"},
                              {"0.05", "0.05"},   {"0.1", "0.1"},     {"0.2", "0.2"},   {"0.5", "0.5"},
                              {"1", "1"},         {"2", "2"},         {"5", "5"},       {"10", "10"},
                              {"12", "12"}};
const MeasuringChoices Bandwidths{{"BW: Slow", "0.002"}, {"BW: Medium", "0.005"}, {"BW: Fast", "0.01"}};
const MeasuringChoices Apertures{{"0.01s", "0.01"}, {"0.02s", "0.02"}, {"0.05s", "0.05"},
                                 {"0.1s", "0.1"},   {"0.2s", "0.2"},   {"0.25s", "0.25"}};
const MeasuringChoices Voltages{{"Auto", ""},  {"100mV", "0.1"}, {"1V", "1"},
                                {"10V", "10"}, {"100V", "100"},  {"300V", "300"}};
const MeasuringChoices Thresholds{{"0V", "0"},   {"1V", "1"},   {"2V", "2"},     {"5V", "5"},    {"10V", "10"},
                                  {"20V", "20"}, {"50V", "50"}, {"100V", "100"}, {"300V", "300"}};
const MeasuringChoices TwoWireResistances{{"Auto", ""},       {"10 Ohm", "10"},    {"100 Ohm", "100"},
                                          {"1KOhm", "1000"},  {"10KOhm", "10000"}, {"100KOhm", "100000"},
                                          {"1MOhm", "1e+06"}, {"10MOhm", "1e+07"}, {"100MOhm", "1e+08"}};
const MeasuringChoices FourWireResistances{
    {"Auto", ""},        {"1 Ohm", "1"},        {"10 Ohm", "10"},   {"100 Ohm", "100"},  {"1KOhm", "1000"},
    {"10KOhm", "10000"}, {"100KOhm", "100000"}, {"1MOhm", "1e+06"}, {"10MOhm", "1e+07"}, {"100MOhm", "1e+08"}};
/// All of the user's types are one to the instrument, which gets their coefficients.
const MeasuringChoices RtdTypes{{"PT100", "0"}, {"D100", "1"},  {"F100", "2"},  {"PT3916", "3"}, {"PT385", "4"},
                                {"USER1", "5"}, {"USER2", "5"}, {"USER3", "5"}, {"USER4", "5"},  {"USER5", "5"},
                                {"USER6", "5"}, {"USER7", "5"}, {"USER8", "5"}, {"USER9", "5"},  {"USER10", "5"}};
const MeasuringChoices Thermocouples{{"J", "0"}, {"K", "1"}, {"T", "2"}, {"E", "3"},
                                     {"R", "4"}, {"S", "5"}, {"B", "6"}, {"N", "7"}};
const MeasuringChoices Thermistors{{"2200 Ohm", "2200"}, {"5000 Ohm", "5000"}, {"10000 Ohm", "10000"}};
const MeasuringChoices DirectCurrents{{"Auto", ""},     {"10µA", "1e-05"}, {"100µA", "0.0001"}, {"1mA", "0.001"},
                                      {"10mA", "0.01"}, {"100mA", "0.1"},  {"1A", "1"},         {"3A", "3"}};
const MeasuringChoices AlternatingCurrents{{"Auto", ""},     {"1mA", "0.001"}, {"10mA", "0.01"},
                                           {"100mA", "0.1"}, {"1A", "1"},      {"3A", "3"}};

constexpr int TenVolts = 4;
constexpr int OneCycle = 8;

bool IsAutomatic(const CardChannel& channel)
{
    return channel.range == 0;
}

bool IsFixed(const CardChannel& channel)
{
    return channel.range != 0;
}

bool IsCompensated(const CardChannel& channel)
{
    return channel.offsetCompensation;
}

bool IsUncompensated(const CardChannel& channel)
{
    return !channel.offsetCompensation;
}

bool IsDry(const CardChannel& channel)
{
    return channel.dryCircuit;
}

bool IsWet(const CardChannel& channel)
{
    return !channel.dryCircuit;
}

bool HasExternalReference(const CardChannel&)
{
    return Startup()->deviceMode.Has(DeviceMode::ExternalReferenceJunction);
}

bool Always(const CardChannel&)
{
    return true;
}

using Commands = std::vector<MeasuringCommand>;

Commands Join(std::initializer_list<Commands> parts)
{
    Commands all;
    for (const Commands& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

const Commands Ranging{{"dmm.autorange = 1", IsAutomatic},
                       {"dmm.autorange = 0", IsFixed},
                       {"dmm.range={range}", IsFixed},
                       {"dmm.nplc={time}"}};
const Commands OffsetCompensation{{"dmm.offsetcompensation = 1", IsCompensated},
                                  {"dmm.offsetcompensation = 0", IsUncompensated}};
const Commands DryCircuit{{"dmm.drycircuit = 1", IsDry}, {"dmm.drycircuit = 0", IsWet}};
const Commands TimeAndUnit{{"dmm.nplc={time}"}, {"dmm.units = {unit}"}};
const Commands Counting{{"dmm.threshold = {range}"}, {"dmm.aperture = {time}"}};

std::vector<MeasuringFunction> VoltageFunctions()
{
    return {
        {.name = "SKIP"},
        {.name = "DC-Volt",
         .ranges = Voltages,
         .times = Cycles,
         .commands = Join({{{"dmm.func = \"dcvolts\""}}, Ranging})},
        {.name = "AC-Volt",
         .ranges = Voltages,
         .times = Bandwidths,
         .commands = Join({{{"dmm.func = \"acvolts\""}}, Ranging, {{"dmm.detectorbandwidth = 30"}}}),
         .firstTime = 0},
        {.name = "Ohm-2",
         .ranges = TwoWireResistances,
         .times = Cycles,
         .commands = Join({{{"dmm.func = \"twowireohms\""}}, Ranging})},
        {.name = "Ohm-4",
         .ranges = FourWireResistances,
         .times = Cycles,
         .commands = Join({{{"dmm.func = \"fourwireohms\""}}, Ranging, OffsetCompensation, DryCircuit}),
         .isFourWire = true,
         .hasOffsetCompensation = true,
         .hasDryCircuit = Always},
        {.name = "RTD3",
         .ranges = RtdTypes,
         .times = Cycles,
         .commands =
             Join({{{"dmm.func = \"temperature\""}, {"dmm.transducer = 3"}, {"dmm.threertd = {range}"}}, TimeAndUnit}),
         .isFourWire = true},
        {.name = "RTD4",
         .ranges = RtdTypes,
         .times = Cycles,
         .commands =
             Join({{{"dmm.func = \"temperature\""}, {"dmm.transducer = 4"}, {"dmm.fourrtd = {range}"}}, TimeAndUnit}),
         .isFourWire = true},
        {.name = "TC",
         .ranges = Thermocouples,
         .times = Cycles,
         .commands =
             Join({{{"dmm.func = \"temperature\""},
                    {"dmm.transducer = 1"},
                    {"dmm.thermocouple = {range}"},
                    {"dmm.nplc={time}"}},
                   OffsetCompensation,
                   {{"dmm.units = {unit}"}, {"dmm.refjunction = dmm.REF_JUNCTION_EXTERNAL", HasExternalReference}}})},
        {.name = "FREQ",
         .ranges = Thresholds,
         .times = Apertures,
         .commands = Join({{{"dmm.func = \"frequency\""}}, Counting}),
         .firstRange = TenVolts},
        {.name = "PERIOD",
         .ranges = Thresholds,
         .times = Apertures,
         .commands = Join({{{"dmm.func = \"period\""}}, Counting}),
         .firstRange = TenVolts},
        {.name = "Therm",
         .ranges = Thermistors,
         .times = Cycles,
         .commands = Join(
             {{{"dmm.func = \"temperature\""}, {"dmm.transducer = 2"}, {"dmm.thermistor = {range}"}}, TimeAndUnit})},
    };
}

std::vector<MeasuringFunction> CurrentFunctions()
{
    return {
        {.name = "SKIP"},
        {.name = "DC-Current",
         .ranges = DirectCurrents,
         .times = Cycles,
         .commands = Join({{{"dmm.func = \"dccurrent\""}}, Ranging}),
         .firstTime = OneCycle},
        {.name = "AC-Current",
         .ranges = AlternatingCurrents,
         .times = Bandwidths,
         .commands = Join({{{"dmm.func = \"accurrent\""}}, Ranging}),
         .firstTime = 0},
    };
}

} // namespace

const CardFamily& KE3706Family()
{
    static const CardFamily family{.models = {{"-----"},
                                              {.name = "3720", .channels = 60},
                                              {.name = "3721", .channels = 42, .currentInputs = 2},
                                              {.name = "3722", .channels = 96},
                                              {.name = "3723", .channels = 60},
                                              {.name = "3730", .isScanned = false},
                                              {.name = "3740", .isScanned = false},
                                              {.name = "3724", .channels = 60}},
                                   .voltageFunctions = VoltageFunctions(),
                                   .currentFunctions = CurrentFunctions(),
                                   .options = {CardOption::Delay, CardOption::DryCircuit},
                                   .listOrder = {0, 1, 2, 3, 4, 7, 5, 6},
                                   .numbersPerSlot = 1000,
                                   .firstTime = OneCycle};
    return family;
}
