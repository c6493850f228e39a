// How the instruments of this family measure, and what they are told for it.

#include "drivers/cards/common_functions.h"
#include "drivers/hp34970/hp34970_settings.h"
#include "engine/devices/table/device_types.h"

namespace {

const MeasuringChoices Cycles{{"0.001", "0.001"}, {"0.002", "0.002"}, {"0.006", "0.006"}, {"0.02", "0.02"},
                              {"0.06", "0.06"},   {"0.2", "0.2"},     {"1", "1"},         {"2", "2"},
                              {"10", "10"},       {"20", "20"},       {"100", "100"},     {"200", "200"}};
const MeasuringChoices Bandwidths{{"BW: Slow", "3"}, {"BW: Medium", "20"}, {"BW: Fast", "200"}};
const MeasuringChoices Apertures{{"1 ms", "1 ms"}, {"10 ms", "10 ms"}, {"100 ms", "100 ms"}, {"1 s", "1 s"}};
const MeasuringChoices Voltages{{"Auto", ":AUTO ON"}, {"100 mV", " 0.1"}, {"1 V", " 1"},
                                {"10 V", " 10"},      {"100 V", " 100"},  {"300 V", " 300"}};
const MeasuringChoices FrequencyVoltages{
    {"100mV", "0.1"}, {"1V", "1"}, {"10V", "10"}, {"100V", "100"}, {"300V", "750"}};
const MeasuringChoices RtdTypes{{"PT100", "100"}, {"PT1000", "1000"}};
const MeasuringChoices Thermistors{{"2252", "2252"}, {"5000", "5000"}, {"10000", "10000"}};

const MeasuringChoices Resistances{{"Auto", ":AUTO ON"},  {"100 Ohm", " 100"},     {"1 KOhm", " 1000"},
                                   {"10 KOhm", " 10000"}, {"100 KOhm", " 100000"}, {"1 MOhm", " 1e+06"},
                                   {"10 MOhm", " 1e+07"}, {"100 MOhm", " 1e+08"},  {"100 GOhm", " 1e+09"}};
const MeasuringChoices DirectCurrents{{"Auto", ":AUTO ON"}, {"1A", " 1"},      {"100mA", " 0.1"},
                                      {"10mA", " 0.01"},    {"1mA", " 0.001"}, {"100µA", " 0.0001"},
                                      {"10µA", " 1e-05"},   {"1µA", " 1e-06"}};
const MeasuringChoices AlternatingCurrents{{"Auto", ":AUTO ON"}, {"1A", " 1"},      {"100mA", " 0.1"},
                                           {"10mA", " 0.01"},    {"1mA", " 0.001"}, {"100µA", " 0.0001"}};

MeasuringChoices First(const MeasuringChoices& choices, int count)
{
    return {choices.begin(), choices.begin() + count};
}

std::vector<MeasuringFunction> VoltageFunctions(const MeasuringChoices& resistances)
{
    return {
        {.name = "SKIP"},
        {.name = "DC-Volt",
         .ranges = Voltages,
         .times = Cycles,
         .commands = {{":SENS:FUNC:ON \"VOLT\",(@{n})"},
                      {":SENS:VOLT:DC:RANGE{range},(@{n})"},
                      {":SENSe:VOLT:DC:NPLC {time},(@{n})"}}},
        {.name = "AC-Volt",
         .ranges = Voltages,
         .times = Bandwidths,
         .commands = {{":SENS:FUNC:ON \"VOLT:AC\",(@{n})"},
                      {":SENS:VOLT:AC:RANGE{range},(@{n})"},
                      {":SENSe:VOLT:AC:BAND {time},(@{n})"}},
         .firstTime = 0},
        MakeTwoWireFunction(":SENSe:FUNC 'RESISTANCE',(@{n})", resistances, Cycles),
        MakeFourWireFunction(":SENSe:FUNC 'FRESISTANCE',(@{n})", resistances, Cycles),
        {.name = "RTD2",
         .ranges = RtdTypes,
         .times = Cycles,
         .commands = {{"CONF:TEMP RTD, 85,(@{n})"},
                      {":SENSe:TEMPerature:TRANsducer:RTD:RESistance:REFerence {range},(@{n})"},
                      {":SENS:TEMP:NPLC {time},(@{n})"}}},
        {.name = "RTD4",
         .ranges = RtdTypes,
         .times = Cycles,
         .commands = {{"CONF:TEMP FRTD, 85,(@{n})"},
                      {":SENSe:TEMP:TRAN:FRTD:RES {range},(@{n})"},
                      {":SENSe:TEMP:NPLC {time},(@{n})"}},
         .isFourWire = true},
        {.name = "TC",
         .ranges = ThermocoupleTypes(),
         .times = Cycles,
         .commands = {{":SENSe:FUNC 'TEMP',(@{n})"},
                      {":SENSe:TEMP:TRAN:TC:TYPE {range},(@{n})"},
                      {":SENSe:TEMP:NPLC {time},(@{n})"}},
         .hasOffsetCompensation = true},
        {.name = "FREQ",
         .ranges = FrequencyVoltages,
         .times = Apertures,
         .commands = {{":SENSe:FUNC 'FREQ',(@{n})"},
                      {"SENS:FREQ:VOLT:RANGE {range},(@{n})"},
                      {"SENS:FREQ:APER {time},(@{n})"}},
         .firstTime = 0},
        {.name = "Therm2",
         .ranges = Thermistors,
         .times = Cycles,
         .commands = {{"CONF:TEMP THER, {range},(@{n})"}, {":SENSe:TEMP:NPLC {time},(@{n})"}}},
    };
}

std::vector<MeasuringFunction> CurrentFunctions(const MeasuringChoices& direct, const MeasuringChoices& alternating)
{
    return {
        {.name = "SKIP"},
        {.name = "DC-Current",
         .ranges = direct,
         .times = Cycles,
         .commands = {{":SENS:FUNC 'CURRENT:DC',(@{n})"},
                      {":SENSe:CURRENT:DC:RANGe{range},(@{n})"},
                      {":SENSe:CURRENT:DC:NPLC {time},(@{n})"}}},
        {.name = "AC-Current",
         .ranges = alternating,
         .times = Bandwidths,
         .commands = {{":SENS:FUNC 'CURRENT:AC',(@{n})"},
                      {":SENSe:CURRENT:AC:RANG{range},(@{n})"},
                      {":SENSe:CURRENT:AC:BAND {time},(@{n})"}},
         .firstTime = 0},
    };
}

constexpr int DefaultCycles = 6;

CardFamily MakeFamily()
{
    return {.models = {{"-----"},
                       {.name = "34901A", .channels = 22, .currentInputs = 2},
                       {.name = "34907A", .channels = 3, .isScanned = false},
                       {.name = "34908A", .channels = 40}},
            .voltageFunctions = VoltageFunctions(First(Resistances, 7)),
            .currentFunctions = CurrentFunctions(First(DirectCurrents, 4), First(AlternatingCurrents, 4)),
            .firstTime = DefaultCycles};
}

CardFamily MakeDaqFamily()
{
    CardFamily family{.models = {{"-----"},
                                 {.name = "DAQM901A", .channels = 22, .currentInputs = 2},
                                 {.name = "DAQM907A", .channels = 3, .isScanned = false},
                                 {.name = "DAQM900A", .channels = 20}},
                      .voltageFunctions = VoltageFunctions(Resistances),
                      .currentFunctions = CurrentFunctions(DirectCurrents, AlternatingCurrents),
                      .firstTime = DefaultCycles};
    family.voltageFunctions.push_back(
        {.name = "Therm4",
         .ranges = Thermistors,
         .times = Cycles,
         .commands = {{"CONF:TEMP FTH, {range},(@{n})"}, {":SENSe:TEMP:NPLC {time},(@{n})"}}});
    return family;
}

} // namespace

const CardFamily& HP34970Family(DeviceType type)
{
    static const CardFamily family = MakeFamily();
    static const CardFamily daqFamily = MakeDaqFamily();
    return type == DeviceType::DAQ970A ? daqFamily : family;
}
