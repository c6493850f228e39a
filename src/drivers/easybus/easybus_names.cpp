#include "drivers/easybus/easybus_names.h"

#include <algorithm>

namespace {

struct CodeText {
    int code;
    const char* text;
};

constexpr CodeText MeasurementTypes[] = {
    {1, "Temperature"},
    {2, "Temperature difference"},
    {10, "Rel. Air Humidity"},
    {11, "Mixing ratio"},
    {12, "Enthlapy"},
    {13, "Dew point temperature"},
    {14, "Dewpoint distance"},
    {15, "Wet Bulb Temperature"},
    {16, "Material moisture u"},
    {17, "Absolute air humidity"},
    {18, "Wet-basis moisture w"},
    {20, "Absolute Pressure"},
    {21, "Relative Pressure"},
    {22, "Absolute Pressure Min."},
    {23, "Absolute Pressure Max."},
    {24, "Absolute Pressure Min."},
    {25, "Absolute Pressure Max."},
    {26, "Pressure Difference"},
    {27, "Pressure Difference Min."},
    {28, "Pressure Difference Max."},
    {30, "Conductivity of Fluid"},
    {31, "Resistance of Fluid"},
    {32, "Salinity"},
    {33, "Total Dissolved Solids"},
    {34, "Conductance of Fluid"},
    {35, "Resistivity of Fluid"},
    {40, "ph-Value"},
    {41, "ORP"},
    {42, "ORP (Hydrogen Electrode)"},
    {43, "rh_Value"},
    {50, "Oxygen Partial Pressure (dissolved)"},
    {51, "Oxygen Concentration (dissolved)"},
    {52, "Oxygen Saturation (dissolved)"},
    {53, "Oxygen Partial Pressure (gaseous)"},
    {54, "Oxygen Concentration (gaseous)"},
    {60, "Oxygen Saturation (gaseous)"},
    {61, "CO Concentration (gaseous)"},
    {70, "CO2 Concentration (gaseous)"},
    {71, "Distance"},
    {72, "Height"},
    {73, "Level"},
    {100, "Water depth"},
    {101, "Frequency"},
    {102, "Revolutions"},
    {103, "Counter"},
    {104, "Pulses"},
    {105, "Power"},
    {110, "Weight"},
    {111, "Average absolute pressure"},
    {112, "Average relative pressure"},
    {120, "Pressure change rate"},
    {130, "Velocity"},
    {131, "Lumious Flux"},
    {132, "Illuminance"},
    {133, "Luminance"},
    {140, "Lumious intensity"},
    {160, "Flow"},
    {180, "Current"},
    {190, "Voltage"},
    {191, "Loudness"},
    {192, "Loudness level"},
    {193, "Sound pressure"},
    {194, "Sound pressure level"},
    {200, "Force"},
    {220, "Resistance"},
    {221, "Conductance"},
    {223, "Conductivity"},
    {224, "Wind direction"},
    {239, "Direction"},
    {250, "Interface Operation"},
};

constexpr CodeText Units[] = {
    {1, "°C"},          {2, "°F"},       {3, "K"},         {10, "% RH"},     {13, "°C"},       {18, "inHg(0°C)"},
    {19, "inHg(60°F)"}, {20, "bar"},     {21, "mbar"},     {22, "Pascal"},   {23, "hPascal"},  {24, "kPascal"},
    {25, "MPascal"},    {26, "kg/cm^2"}, {27, "mmHg"},     {28, "PSI"},      {29, "mm H2O"},   {30, "S/cm"},
    {31, "mS/cm"},      {32, "µS/cm"},   {40, "pH"},       {42, "rH"},       {45, "mg/l O2"},  {46, "% Sat O2"},
    {47, "% O2"},       {50, "rpm"},     {53, "Hz"},       {55, "pulses"},   {60, "m/s"},      {61, "km/h"},
    {62, "mph"},        {63, "knots"},   {70, "mm"},       {71, "m"},        {72, "inch"},     {73, "ft"},
    {74, "cm"},         {75, "km"},      {79, "l/s"},      {80, "l/h"},      {81, "l/min"},    {82, "m^3/h"},
    {83, "m^3/min"},    {84, "nm^3/h"},  {85, "ml/s"},     {86, "ml/min"},   {87, "ml/h"},     {88, "m^3/s"},
    {90, "g"},          {91, "kg"},      {92, "N"},        {93, "Nm"},       {94, "t"},        {100, "A"},
    {101, "mA"},        {102, "µA"},     {105, "V"},       {106, "mV"},      {107, "µV"},      {111, "W"},
    {112, "kW"},        {115, "Wh"},     {116, "kWh"},     {117, "mW/cm2"},  {119, "Wh/m2"},   {120, "mOhm"},
    {121, "Ohm"},       {122, "kOhm"},   {123, "MOhm"},    {125, "kOhm*cm"}, {126, "MOhm*cm"}, {130, "cd"},
    {131, "lx"},        {132, "lm"},     {150, "%"},       {151, "°"},       {152, "ppm"},     {153, "ppb"},
    {160, "g/kg"},      {161, "g/m^3"},  {162, "mg/m^3"},  {163, "µg/m^3"},  {170, "kJ/kg"},   {171, "kcal/kg"},
    {172, "mg/l"},      {173, "g/l"},    {175, "db"},      {176, "dbm"},     {177, "dbA"},     {190, "sone"},
    {191, "phon"},      {192, "µPa"},    {193, "db(SPL)"}, {250, "nS/h"},
};

} // namespace

QString EasybusTypeName(int code)
{
    const auto* found = std::ranges::find(MeasurementTypes, code, &CodeText::code);
    return found == std::end(MeasurementTypes) ? QString::number(code) : QString(found->text);
}

QString EasybusUnitName(int code)
{
    const auto* found = std::ranges::find(Units, code, &CodeText::code);
    return found == std::end(Units) ? QString() : QString(found->text);
}
