#include "drivers/flir/flir_settings.h"

#include "common/strings/stored_text.h"

#include <limits>

namespace {

constexpr int EmptyLines = 4;
constexpr float ZeroCelsius = 273.15f;
constexpr double ZeroCelsiusTenths = 2731.5;

} // namespace

FlirSettings::FlirSettings()
{
    constexpr int UnknownSide = 128;
    image.SetImageSize(UnknownSide, UnknownSide);
    image.bytesPerPixel = sizeof(float);
    image.pixelFormat = PixelFormat::Celsius;
}

void FlirSettings::SetModel(DeviceType type)
{
    model = type;
    const bool isRaw = IsGigE();
    image.bytesPerPixel = isRaw ? sizeof(std::int16_t) : sizeof(float);
    image.pixelFormat = isRaw ? PixelFormat::Tenths : PixelFormat::Celsius;
    image.SetTemperatureUnit(static_cast<int>(unitCode));
}

void FlirSettings::SetDefaults(DeviceType type)
{
    connectionKind = type == DeviceType::SC640 ? FlirConnection::FireWire : FlirConnection::Ethernet;
    SetModel(type);
    if (type == DeviceType::A20)
        image.SetImageSize(160, 120);
    else
        image.SetImageSize(320, 240);
    AddWholeImageZone(image);
}

void FlirSettings::TellAddress(DeviceSettings& device) const
{
    const bool isOnNetwork = connectionKind == FlirConnection::Ethernet;
    device.interfaceType = isOnNetwork ? InterfaceType::ETHERNET : InterfaceType::INTERN;
    if (isOnNetwork)
        device.netAddress = connectionText;
}

void FlirSettings::Read(LocalLinesReader& reader)
{
    int zoneCount = 0;
    int connection = 0;
    int unit = 0;
    reader.TakeNumbers(image.sensorWidth, image.sensorHeight, zoneCount, connection, objectEmissivity, objectDistance,
                       ambientTemperature, image.rangeMin, image.rangeMax, image.rangeIndex, unit, frameRateIndex);
    connectionKind = static_cast<FlirConnection>(std::clamp(connection, 0, 2));
    unitCode = static_cast<FlirUnit>(std::clamp(unit, 0, 2));
    connectionText = reader.TakeText();
    reader.SkipLines(EmptyLines);
    image.ParseSettingsText(reader, zoneCount);
    image.SetImageSize(image.sensorWidth, image.sensorHeight);
}

void FlirSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%d,%g,%g,%f,%f,%f,%d,%d,%d,0,0,0,0,0,0,0,0,0,0,0", image.sensorWidth, image.sensorHeight,
                static_cast<int>(image.zones.size()), connectionKind, objectEmissivity, objectDistance,
                ambientTemperature, image.rangeMin, image.rangeMax, image.rangeIndex, unitCode, frameRateIndex);
    writer.TextLine(connectionText);
    writer.Raw(QByteArray(EmptyLines, '\n'));
    writer.Raw(image.FormatSettingsText());
}

float KelvinToUnit(float kelvin, FlirUnit unit)
{
    switch (unit) {
    case FlirUnit::Celsius:
        return kelvin - ZeroCelsius;
    case FlirUnit::Fahrenheit:
        return (kelvin - ZeroCelsius) * 1.8f + 32;
    default:
        return kelvin;
    }
}

void ConvertFlirRawFrame(std::span<const std::uint16_t> raw, std::span<std::int16_t> target, FlirUnit unit)
{
    static constexpr double Highest = std::numeric_limits<std::int16_t>::max();
    const auto convert = [&](auto toTenths) {
        std::ranges::transform(raw, target.begin(), [toTenths](std::uint16_t value) {
            return static_cast<std::int16_t>(std::min(toTenths(value), Highest));
        });
    };
    switch (unit) {
    case FlirUnit::Celsius:
        return convert([](double value) { return value - ZeroCelsiusTenths; });
    case FlirUnit::Fahrenheit:
        return convert([](double value) { return (value - ZeroCelsiusTenths) * 1.8 + 320; });
    default:
        return convert([](double value) { return value; });
    }
}
