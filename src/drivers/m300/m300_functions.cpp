// How this instrument measures, and what it is told for it.

#include "drivers/cards/common_functions.h"
#include "drivers/m300/m300_settings.h"

namespace {

const MeasuringChoices Cycles{{"0.02", "0.02"}, {"0.2", "0.2"}, {"1", "1"},     {"2", "2"},
                              {"10", "10"},     {"20", "20"},   {"100", "100"}, {"200", "200"}};
const MeasuringChoices VoltageBandwidths{{"BW: 3", "3"}, {"BW: 20", "20"}, {"BW: 200", "200"}};
const MeasuringChoices CurrentBandwidths{{"BW: 3", "3"}, {"BW: 20", "30"}, {"BW: 200", "300"}};
/// The instrument takes the lowest frequency in place of a time. It knows three; the later entries stand for the
/// middle.
const MeasuringChoices GateTimes{{"0.01s", "3"}, {"0.02s", "20"}, {"0.05s", "200"}, {"0.1s", "20"},
                                 {"0.2s", "20"}, {"0.5s", "20"},  {"1s", "20"}};
const MeasuringChoices Voltages{{"Auto", ":AUTO ON"}, {"200mV", " 0.2"}, {"2V", " 2"},
                                {"20V", " 20"},       {"200V", " 200"},  {"300V", " 300"}};
const MeasuringChoices FrequencyVoltages{
    {"200mV", "0.2"}, {"2V", "2"}, {"20V", "20"}, {"200V", "200"}, {"300V", "300"}};
const MeasuringChoices Resistances{{"Auto", ":AUTO ON"},    {"200 Ohm", " 200"},      {"2KOhm", " 2000"},
                                   {"20KOhm", " 20000"},    {"200KOhm", " 200000"},   {"1MOhm", " 1000000"},
                                   {"10MOhm", " 10000000"}, {"100MOhm", " 100000000"}};
const MeasuringChoices RtdTypes{{"85", "85"}, {"89", "89"}, {"91", "91"}, {"92", "92"}};
const MeasuringChoices Thermistors{{"2200 Ohm", "2200"}, {"5000 Ohm", "5000"}, {"10000 Ohm", "10000"}};

std::vector<MeasuringFunction> VoltageFunctions()
{
    return {
        {.name = "SKIP"},
        {.name = "DC-Volt",
         .ranges = Voltages,
         .times = Cycles,
         .commands = {{":SENSe:FUNCTion 'VOLTage:DC',(@{n})"},
                      {":SENSe:VOLTage:DC:RANGe{range},(@{n})"},
                      {":SENSe:VOLTage:DC:NPLC {time},(@{n})"}}},
        {.name = "AC-Volt",
         .ranges = Voltages,
         .times = VoltageBandwidths,
         .commands = {{":SENSe:FUNCTion 'VOLTage:AC',(@{n})"},
                      {":SENSe:VOLTage:AC:RANGe{range},(@{n})"},
                      {":SENSe:VOLT:AC:BAND {time},(@{n})"}},
         .firstTime = 0},
        MakeTwoWireFunction(":SENSe:FUNCTion 'RESISTANCE',(@{n})", Resistances, Cycles),
        MakeFourWireFunction(":SENSe:FUNCTion 'FRESISTANCE',(@{n})", Resistances, Cycles),
        {.name = "RTD2",
         .ranges = RtdTypes,
         .times = Cycles,
         .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN:TYPE RTD,(@{n})"},
                      {":TEMP:TRAN:RTD:TYPE {range},(@{n})"},
                      {":TEMP:NPLC {time},(@{n})"},
                      {":TEMP:TRAN:RTD:OCOM {oc},(@{n})"},
                      {"UNIT:TEMP {unit},(@{n})"}},
         .hasOffsetCompensation = true},
        {.name = "RTD4",
         .ranges = RtdTypes,
         .times = Cycles,
         .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN:TYPE FRTD,(@{n})"},
                      {"TEMP:TRAN:FRTD:TYPE {range},(@{n})"},
                      {":TEMP:NPLC {time},(@{n})"},
                      {":TEMP:TRAN:FRTD:OCOM {oc},(@{n})"},
                      {"UNIT:TEMP {unit},(@{n})"}},
         .isFourWire = true,
         .hasOffsetCompensation = true},
        {.name = "TC",
         .ranges = ThermocoupleTypes(),
         .times = Cycles,
         .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN:TYPE TC,(@{n})"},
                      {":TEMP:TRAN:TC:TYPE {range},(@{n})"},
                      {":TEMP:NPLC {time},(@{n})"},
                      {"UNIT:TEMP {unit},(@{n})"}}},
        {.name = "FREQ",
         .ranges = FrequencyVoltages,
         .times = GateTimes,
         .commands = {{":SENSe:FUNCTion 'FREQ',(@{n})"},
                      {"SENS:FREQ:VOLT:RANG {range},(@{n})"},
                      {"SENS:FREQ:RANGE:LOW {time},(@{n})"}}},
        {.name = "Therm",
         .ranges = Thermistors,
         .times = Cycles,
         .commands = {{":SENSe:FUNCTion 'TEMP',(@{n})\r\n:SENSE:TEMP:TRAN:TYPE THER,(@{n})"},
                      {":TEMP:TRAN:THER:TYPE {range},(@{n})"},
                      {":TEMP:NPLC {time},(@{n})"},
                      {"UNIT:TEMP {unit},(@{n})"}}},
    };
}

constexpr int TwoCycles = 3;

} // namespace

const CardFamily& M300Family()
{
    static const CardFamily family{.models = {{"-----"},
                                              {.name = "DMM", .isScanned = false},
                                              {.name = "3120", .channels = 20},
                                              {.name = "3132", .channels = 32},
                                              {.name = "3164", .channels = 64},
                                              {.name = "3232", .channels = 32},
                                              {.name = "3264", .channels = 64}},
                                   .voltageFunctions = VoltageFunctions(),
                                   .currentFunctions = MakeCurrentFunctions(Cycles, CurrentBandwidths, false),
                                   .firstTime = TwoCycles};
    return family;
}
