#include "drivers/wt/wt_models.h"

#include "common/format.h"
#include "common/strings/characters.h"
#include "engine/devices/table/device_types.h"

#include <map>

namespace {

using enum DeviceType;

QStringList MakeItemCodes(int elements, bool hasMotor)
{
    // The last element has no peaks and no frequencies.
    constexpr int ReducedElement = 4;
    QStringList codes;
    for (int element = 1; element <= elements; ++element) {
        for (const char* const quantity : {"V  ", "A  ", "W  ", "VA ", "Var", "PF ", "DEG", "Vpk", "Apk", "HM", "Wh ",
                                           "Wh+", "Wh-", "Ah ", "Ah+", "Ah-", "HzV", "HzA"}) {
            const QString name = quantity;
            if (name == "HM" && element == 1)
                codes += name;
            else if (name != "HM" && (element < ReducedElement || !(name.contains("pk") || name.startsWith("Hz"))))
                codes += name + QString::number(element);
        }
    }
    if (hasMotor)
        codes += {"Tor", "rpm", "Srp", "Slp", "MPw", "MEf", "TEf"};
    return codes + QStringList{"Eff", "CV1", "CA1", "A+B", "A-B", "A*B", "A/B"};
}

} // namespace

WTTransport WTTransportOf(const DeviceSettings& device)
{
    if (device.interfaceType == InterfaceType::USB)
        return WTTransport::Messages;
    if (device.interfaceType != InterfaceType::ETHERNET || !IsNewerWT(device.type) || device.type == WT5000 ||
        device.protocol == LinkProtocol::Rs232Converter)
        return WTTransport::Port;
    if (IsAnyTypeOf(device.type, {WT1600, WT3000}))
        return WTTransport::Framed;
    return device.protocol == LinkProtocol::Direct ? WTTransport::Messages : WTTransport::Port;
}

const QStringList& WTItemCodeTable(DeviceType type)
{
    static const QStringList oneElement = MakeItemCodes(1, false);
    static const QStringList fourElements = MakeItemCodes(4, false);
    static const QStringList withMotor = MakeItemCodes(4, true);
    if (type == WT1030M)
        return withMotor;
    return IsAnyTypeOf(type, {WT1010, WT2010}) ? oneElement : fourElements;
}

QString WTItemCodeUnit(const QString& code)
{
    static const std::map<QString, const char*> units = {
        {"V", "V"},     {"Vpk", "V"}, {"A", "A"},     {"Apk", "A"},  {"W", "W"},    {"VA", "VA"},
        {"Var", "var"}, {"PF", "PF"}, {"DEG", "deg"}, {"HM", "h"},   {"Wh", "Wh"},  {"Wh+", "Wh"},
        {"Wh-", "Wh"},  {"Ah", "Ah"}, {"Ah+", "Ah"},  {"Ah-", "Ah"}, {"HzV", "Hz"}, {"HzA", "Hz"}};
    const QString quantity = code.back().isDigit() ? code.chopped(1).trimmed() : code;
    const auto unit = units.find(quantity);
    return unit == units.end() ? QString() : unit->second;
}

QString WTFunctionUnit(const QByteArray& function)
{
    const auto begins = [&function](const char* text) { return function.startsWith(text); };
    const auto isOneOf = [&function](std::initializer_list<const char*> names) {
        return std::ranges::any_of(names, [&function](const char* name) { return function == name; });
    };
    if (function == "NONE")
        return "SKIP";
    if (isOneOf({"FU", "FI"}))
        return "Hz";
    if (begins("ETA") || begins("SETA"))
        return "%";
    if (begins("PHI"))
        return "°";
    if (isOneOf({"Z", "RS", "XS", "RP", "XP"}))
        return "Ohm";
    if (isOneOf({"P"}))
        return "W";
    if (isOneOf({"S"}))
        return "VA";
    if (isOneOf({"Q"}))
        return "var";
    if (begins("A"))
        return "Ah";
    if (begins("W"))
        return "Wh";
    if (begins("I") || begins("DI"))
        return "A";
    return begins("U") || begins("DU") ? "V" : "";
}

QString WTFunctionCodeUnit(int code)
{
    static const std::map<int, const char*> units = {
        {0, "N/A"}, {1, "V"},    {2, "A"},    {3, "W"},   {4, "var"},  {5, "VA"},      {6, "PF"},
        {7, "HZ"},  {8, "HZ"},   {9, "Wh"},   {10, "Ah"}, {11, "deg"}, {12, "V Peak"}, {13, "A peak"},
        {29, "Nm"}, {30, "rpm"}, {31, "rpm"}, {32, "%"},  {33, "W"},   {34, "%"},      {35, "%"}};
    const auto unit = units.find(code);
    return unit == units.end() ? QString() : unit->second;
}
