#include "drivers/cards/common_functions.h"

namespace {

bool IsAveraged(const CardChannel& channel)
{
    return channel.averaging != 0;
}

} // namespace

std::vector<MeasuringFunction> MakeCurrentFunctions(const MeasuringChoices& cycles, const MeasuringChoices& bandwidths,
                                                    bool hasAveraging)
{
    return {{.name = "SKIP"},
            {.name = "DC-Current",
             .ranges = {{"Auto", ":AUTO ON"}, {"20mA", " 0.02"}, {"100mA", " 0.1"}, {"1A", " 1"}, {"3A", " 3"}},
             .times = cycles,
             .commands = {{":SENSe:FUNCTion 'CURRENT:DC',(@{n})"},
                          {":SENSe:CURRENT:DC:RANGe{range},(@{n})"},
                          {":SENSe:CURRENT:DC:NPLC {time},(@{n})"},
                          {":SENS:CURR:DC:AVER:COUN {average}", IsAveraged},
                          {":SENS:CURR:DC:AVER:STAT ON,(@{n})", IsAveraged}},
             .hasAveraging = hasAveraging},
            {.name = "AC-Current",
             .ranges = {{"Auto", ":AUTO ON"}, {"1A", " 1"}, {"3A", " 3"}},
             .times = bandwidths,
             .commands = {{":SENSe:FUNCTion 'CURRENT:AC',(@{n})"},
                          {":SENSe:CURRENT:AC:RANGe{range},(@{n})"},
                          {":SENSe:CURRENT:AC:DET:BAND {time},(@{n})"},
                          {":SENS:CURR:AC:AVER:COUN {average}", IsAveraged},
                          {":SENS:CURR:AC:AVER:STAT ON,(@{n})", IsAveraged}},
             .hasAveraging = hasAveraging,
             .firstTime = 0}};
}

MeasuringFunction MakeTwoWireFunction(const char* choice, const MeasuringChoices& ranges,
                                      const MeasuringChoices& cycles)
{
    return {.name = "Ohm-2",
            .ranges = ranges,
            .times = cycles,
            .commands = {{choice},
                         {":SENSe:RESISTANCE:RANGe{range},(@{n})"},
                         {":SENSe:RESISTANCE:NPLC {time},(@{n})"},
                         {":SENSe:RESISTANCE:OCOM {oc},(@{n})"}},
            .hasOffsetCompensation = true};
}

MeasuringFunction MakeFourWireFunction(const char* choice, const MeasuringChoices& ranges,
                                       const MeasuringChoices& cycles)
{
    return {.name = "Ohm-4",
            .ranges = ranges,
            .times = cycles,
            .commands = {{choice},
                         {":SENSe:FRESISTANCE:RANGe{range},(@{n})"},
                         {":SENSe:FRESISTANCE:NPLC {time},(@{n})"},
                         {":SENSe:FRESISTANCE:OCOM {oc},(@{n})"}},
            .isFourWire = true,
            .hasOffsetCompensation = true};
}

MeasuringChoices ThermocoupleTypes()
{
    return {{"B", "B"}, {"E", "E"}, {"J", "J"}, {"K", "K"}, {"N", "N"}, {"R", "R"}, {"S", "S"}, {"T", "T"}};
}
