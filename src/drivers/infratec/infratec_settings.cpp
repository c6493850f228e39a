#include "drivers/infratec/infratec_settings.h"

#include "common/strings/stored_text.h"

#include <numeric>

InfraTecSettings::InfraTecSettings()
{
    constexpr int UnknownSide = 128;
    image.bytesPerPixel = sizeof(float);
    image.pixelFormat = PixelFormat::Celsius;
    image.calibrationKind = CalibrationKind::TimesTen;
    image.calibrationStep = 1;
    std::iota(image.calibrationTable.begin(), image.calibrationTable.end(), 0);
    image.SetImageSize(UnknownSide, UnknownSide);
}

void InfraTecSettings::Read(LocalLinesReader& reader)
{
    int zoneCount = 0;
    reader.TakeNumbers(image.sensorWidth, image.sensorHeight, zoneCount, image.rangeMin, image.rangeMax);
    sourceName = reader.TakeText();
    reader.SkipLines(2);
    image.ParseSettingsText(reader, zoneCount);
    image.SetImageSize(image.sensorWidth, image.sensorHeight);
}

void InfraTecSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%f,%f,0,0,0,0,0", image.sensorWidth, image.sensorHeight, static_cast<int>(image.zones.size()),
                image.rangeMin, image.rangeMax);
    writer.Raw(ToStoredText(sourceName) + "\n\n\n");
    writer.Raw(image.FormatSettingsText());
}
