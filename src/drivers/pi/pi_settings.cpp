#include "drivers/pi/pi_settings.h"

#include "common/strings/stored_text.h"

#include <numeric>

PIDeviceInfo::PIDeviceInfo()
{
    constexpr int UsualWidth = 320;
    constexpr int UsualHeight = 240;
    image.bytesPerPixel = sizeof(float);
    image.pixelFormat = PixelFormat::Celsius;
    image.calibrationStep = 1;
    std::iota(image.calibrationTable.begin(), image.calibrationTable.end(), 0);
    image.SetImageSize(UsualWidth, UsualHeight);
}

void PIDeviceInfo::Read(LocalLinesReader& reader)
{
    int zoneCount = 0;
    reader.TakeNumbers(image.sensorWidth, image.sensorHeight, zoneCount, focus, emissivity, transmissivity,
                       hasAmbientTemperature, ambientTemperature);
    serialNumber = reader.TakeText();
    reader.SkipLine();
    image.ParseSettingsText(reader, zoneCount);
    image.SetImageSize(image.sensorWidth, image.sensorHeight);
}

void PIDeviceInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%f,%f,%f,%d,%f,0,0,0,0,0,0", image.sensorWidth, image.sensorHeight,
                static_cast<int>(image.zones.size()), focus, emissivity, transmissivity, int{hasAmbientTemperature},
                ambientTemperature);
    writer.Raw(ToStoredText(serialNumber) + "\n\n");
    writer.Raw(image.FormatSettingsText());
}
