#include "drivers/dias/dias_settings.h"

#include "common/strings/stored_text.h"

#include <limits>

DiasSettings::DiasSettings()
{
    UpdateImageSize();
}

void DiasSettings::UpdateImageSize()
{
    // A single line stays one.
    if (ShowsCurve())
        image.imageFlags.Clear({ThermalImageFlag::RotateLeft, ThermalImageFlag::RotateRight});
    const std::int64_t rows = std::int64_t{height} * frames;
    image.SetImageSize(width, static_cast<int>(std::min<std::int64_t>(rows, std::numeric_limits<int>::max())));
    image.hasRows = !ShowsCurve();
}

void DiasSettings::Read(LocalLinesReader& reader)
{
    int zoneCount = 0;
    reader.TakeNumbers(simulates, width, height, zoneCount, averaging, frames, image.rangeIndex, ambientTemperature,
                       singleTrigger, sequenceTrigger, image.rangeMin, image.rangeMax, spare);
    width = std::clamp(width, 1, LongestSide);
    height = std::clamp(height, 1, LongestSide);
    averaging = std::clamp(averaging, 1, MostAveraging);
    frames = std::clamp(frames, 1, MostFrames);
    image.rangeIndex = std::clamp(image.rangeIndex, 1, RangeCount);
    simulationFile = reader.TakeText();
    reader.SkipLine();
    image.ParseSettingsText(reader, zoneCount);
    UpdateImageSize();
}

void DiasSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%d,%d,%d,%d,%f,%d,%d,%f,%f,%d,0,0,0,0,0", int{simulates}, width, height,
                static_cast<int>(image.zones.size()), averaging, frames, image.rangeIndex, ambientTemperature,
                singleTrigger, sequenceTrigger, image.rangeMin, image.rangeMax, spare);
    writer.Raw(ToStoredText(simulationFile) + "\n\n");
    writer.Raw(image.FormatSettingsText());
}
