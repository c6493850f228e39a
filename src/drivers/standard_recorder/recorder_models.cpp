#include "drivers/standard_recorder/recorder_models.h"

#include "common/format.h"
#include "engine/devices/table/device_types.h"

using enum DeviceType;

namespace {

int NumberOf(DeviceType type, int channel)
{
    return IsInFamilies(type, {HR2500}) ? GroupedChannelNumber(channel) : channel + 1;
}

/// Asks for a range of channels. The LR recorders always send all.
QByteArray ListRequest(const char* head, DeviceType type, int first, int last)
{
    const char* const pattern = IsInFamilies(type, {HR2300})   ? "LF %02d, %02d\r\n"
                                : IsInFamilies(type, {HR2500}) ? "LF%03d,%03d\r\n"
                                : IsInFamilies(type, {UR1000}) ? "LF%02d,%02d\r\n"
                                                               : "";
    return head + FormatBytes(pattern, NumberOf(type, first), NumberOf(type, last));
}

} // namespace

const std::vector<DeviceType>& YRecorderTypes()
{
    static const std::vector<DeviceType> types{HR2300, HR2500, LR4100, LR8100, UR1000, LR12000,
                                               HR1300, HR2400, UR1800, DA2500, VR100,  VR200};
    return types;
}

const YRecorderLayout& YRecorderLayoutOf(DeviceType type)
{
    static constexpr ChannelLineColumns ShortNames{.length = 12, .nameLength = 2, .unit = 4, .decimals = 11};
    static const YRecorderLayout hr2300{.channelLine = ShortNames};
    static const YRecorderLayout hr2500{.numberOffset = 1, .bigEndianValues = true};
    static const YRecorderLayout ur1000{.channelLine = ShortNames, .bytesBeforeValue = 3};
    static const YRecorderLayout lr8100{
        .channelLine = {.length = 11, .nameLength = 0, .unit = 3, .decimals = 10},
        .bytesBeforeValue = 2,
        .wideAlarms = false,
        .overflow = 0x7C7C,
        .underflow = 0x8080,
    };
    if (IsInFamilies(type, {HR2500}))
        return hr2500;
    if (IsInFamilies(type, {UR1000}))
        return ur1000;
    return IsInFamilies(type, {LR8100}) ? lr8100 : hr2300;
}

QString YRecorderChannelName(DeviceType type, int channel)
{
    return Format(IsInFamilies(type, {HR2500}) ? "%03d" : "%d", NumberOf(type, channel));
}

QByteArray BuildYRecorderDataRequest(const DeviceSettings& device)
{
    const int last = NumberOf(device.type, device.channels - 1);
    if (IsInFamilies(device.type, {HR2500}))
        return FormatBytes("SS0\r\nTS0\r\n\033T\r\nFM2,%03d,%03d\r\n", 1, last);
    if (IsInFamilies(device.type, {LR8100}))
        return "BO1\r\nTS0\r\nFM1\r\n\033T\r\n";
    return FormatBytes(IsUR1000Family(device.type) ? "BO1\r\nTS0\r\n\033T\r\nFM1,%02d,%02d\r\n"
                                                   : "BO1\r\nTS0\r\n\033T\r\nFM1, %02d, %02d\r\n",
                       1, last);
}

QByteArray BuildYRecorderUnitRequest(const DeviceSettings& device)
{
    return ListRequest("TS2\r\n\033T\r\n", device.type, 0, device.channels - 1);
}

QByteArray BuildYRecorderSetupRequest(DeviceType type, int first, int last)
{
    return ListRequest("TS1\r\n\033T\r\n", type, first, last);
}
