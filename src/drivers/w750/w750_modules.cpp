#include "drivers/w750/w750_modules.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace {

constexpr int DigitalFlag = 0x8000;
constexpr int DigitalBitsShift = 8;
constexpr int DigitalBitsMask = 0x7F;
constexpr int DigitalInputMark = 1;
constexpr int DigitalOutputMark = 2;

/// Modules that differ only by their number.
struct ModuleGroup {
    WagoClampInfo model;
    std::vector<int> numbers;
};

const std::vector<ModuleGroup>& ModuleGroups()
{
    static const std::vector<ModuleGroup> groups{
        {{0, W750_KIND_ANALOG_INPUT, 1, -10, 10}, {491}},
        {{0, W750_KIND_ANALOG_INPUT, 2}, {461, 462, 469}},
        {{0, W750_KIND_ANALOG_INPUT, 2, -32, 32}, {473}},
        {{0, W750_KIND_ANALOG_INPUT, 2, -20, 20}, {452, 465, 472, 480}},
        {{0, W750_KIND_ANALOG_INPUT, 2, -12, 20}, {454, 466, 474, 485, 492}},
        {{0, W750_KIND_ANALOG_INPUT, 2, -10, 10}, {456, 467, 475, 476, 477, 478, 479, 483}},
        {{0, W750_KIND_ANALOG_INPUT, 4}, {450, 460, 463, 464}},
        {{0, W750_KIND_ANALOG_INPUT, 4, -20, 20}, {453, 470, 471}},
        {{0, W750_KIND_ANALOG_INPUT, 4, -12, 20}, {455}},
        {{0, W750_KIND_ANALOG_INPUT, 4, -10, 10}, {457, 459, 468}},
        {{0, W750_KIND_ANALOG_INPUT, 8}, {451, 458, 498}},
        {{0, W750_KIND_ANALOG_INPUT, 8, -10, 10}, {497}},
        {{0, W750_KIND_HART, 2, -12, 20}, {482}},
        {{0, W750_KIND_DIGITAL_INPUT, 2}, {400, 401, 405, 406, 410, 411, 412, 418, 421, 422, 424, 425, 427}},
        {{0, W750_KIND_DIGITAL_INPUT, 4}, {402, 403, 408, 409, 414, 415, 423, 428, 432, 433}},
        {{0, W750_KIND_DIGITAL_INPUT, 8}, {430, 1415}},
        {{0, W750_KIND_ANALOG_OUTPUT, 2}, {550, 552, 554, 556, 560, 563}},
        {{0, W750_KIND_ANALOG_OUTPUT, 4}, {553, 555, 557, 559}},
        {{0, W750_KIND_DIGITAL_OUTPUT, 1}, {523}},
        {{0, W750_KIND_DIGITAL_OUTPUT, 2}, {501, 502, 506, 508, 509, 512, 513, 514, 517, 522}},
        {{0, W750_KIND_DIGITAL_OUTPUT, 4}, {504, 519, 531}},
        {{0, W750_KIND_DIGITAL_OUTPUT, 8}, {530}},
        {{0, W750_KIND_COUNTER, 1}, {404, 631, 637}},
        {{0, W750_KIND_COUNTER, 2}, {638}},
        {{0, W750_KIND_PASSIVE, 0},
         {600, 601, 602, 603, 604, 609, 610, 611, 612, 613, 614, 615, 616, 621, 622, 624, 626, 627, 628}},
        {{0, W750_KIND_POWER_CLAMP, 12}, {493}},
        {{0, W750_KIND_POWER_CLAMP, 24}, {494, 495}},
        {{0, W750_KIND_DALI, 3}, {641}},
        {{0, W750_KIND_INTERFACE, 0}, {650, 651, 652, 653, 654}},
        {{0, W750_KIND_VIBRATION_CLAMP, 6}, {645}},
    };
    return groups;
}

std::vector<WagoClampInfo> MakeCatalogue()
{
    std::vector<WagoClampInfo> catalogue;
    for (const ModuleGroup& group : ModuleGroups()) {
        for (const int number : group.numbers) {
            catalogue.push_back(group.model);
            catalogue.back().moduleNumber = number;
        }
    }
    return catalogue;
}

WagoClampInfo DescribeDigitalModule(int identifier)
{
    WagoClampInfo type{.kind = W750_KIND_DIGITAL_INPUT,
                       .channelCount = (identifier >> DigitalBitsShift) & DigitalBitsMask};
    if (identifier & DigitalOutputMark)
        type.kind = identifier & DigitalInputMark ? W750_KIND_DIGITAL_IN_OUT : W750_KIND_DIGITAL_OUTPUT;
    return type;
}

} // namespace

QString W750KindText(W750ChannelKind kind)
{
    constexpr std::array Texts{"Unknown",        "Analog input", "Digital input",   "Analog output",
                               "Digital output", "Counter",      "Unknown",         "Power clamp",
                               "DALI",           "Interface",    "Vibration clamp", "HART"};
    const auto index = static_cast<std::size_t>(kind);
    return index < Texts.size() ? Texts[index] : QString();
}

bool IsInputChannelKind(W750ChannelKind kind)
{
    return IsAnalogChannelKind(kind) || kind == W750_KIND_DIGITAL_INPUT || kind == W750_KIND_COUNTER ||
           kind == W750_KIND_DALI || kind == W750_KIND_DIGITAL_IN_OUT;
}

bool IsAnalogChannelKind(W750ChannelKind kind)
{
    return kind == W750_KIND_ANALOG_INPUT || kind == W750_KIND_POWER_CLAMP || kind == W750_KIND_VIBRATION_CLAMP ||
           kind == W750_KIND_HART;
}

std::span<const WagoClampInfo> W750ModuleCatalogue()
{
    static const std::vector<WagoClampInfo> catalogue = MakeCatalogue();
    return catalogue;
}

WagoClampInfo DescribeW750Module(int identifier)
{
    if (IsW750DigitalIdentifier(identifier))
        return DescribeDigitalModule(identifier);
    const auto catalogue = W750ModuleCatalogue();
    const auto found = std::ranges::find(catalogue, identifier, &WagoClampInfo::moduleNumber);
    return found == catalogue.end() ? WagoClampInfo{.moduleNumber = identifier} : *found;
}

bool IsW750DigitalIdentifier(int identifier)
{
    return (identifier & DigitalFlag) != 0;
}

int MakeW750DigitalIdentifier(int bits, bool output)
{
    return DigitalFlag | (bits << DigitalBitsShift) | (output ? DigitalOutputMark : 0);
}

int W750ModuleInfo::InputCount() const
{
    if (!IsInputChannelKind(kind))
        return 0;
    return kind == W750_KIND_DIGITAL_IN_OUT ? channelCount / 2 : channelCount;
}

int W750ModuleInfo::InputWords() const
{
    switch (kind) {
    case W750_KIND_ANALOG_INPUT:
        // A bridge's voltage is followed by its reference voltage.
        return identifier == W750Module::BridgeInput ? 2 : channelCount;
    case W750_KIND_DALI:
        return channelCount;
    case W750_KIND_HART:
        return channelCount + 4;
    case W750_KIND_COUNTER:
        return identifier == W750Module::FrequencyCounter ? 3 : 4;
    case W750_KIND_POWER_CLAMP:
        return identifier == W750Module::PowerMeter493 ? 6 : 12;
    case W750_KIND_VIBRATION_CLAMP:
        return 8;
    default:
        return 0;
    }
}
