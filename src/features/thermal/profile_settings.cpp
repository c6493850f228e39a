#include "features/thermal/profile_settings.h"

#include "common/geometry/rect.h"
#include "common/numbers/numeric.h"

#include <cmath>

void SetProfileLine(TVPWZoneInfo& line, const ZoneInfo& zone)
{
    line.samples.clear();
    for (const Point& pixel : GetLinePoints({TruncateToInt(zone.x1), TruncateToInt(zone.y1)},
                                            {TruncateToInt(zone.x2), TruncateToInt(zone.y2)}))
        line.samples.push_back({pixel.x, pixel.y});
}

void ExcludeProfileSamples(TVPWZoneInfo& line, const ZoneInfo& ignored)
{
    const Rect area{TruncateToInt(ignored.x1), TruncateToInt(ignored.y1), TruncateToInt(ignored.x2),
                    TruncateToInt(ignored.y2)};
    for (ProfileSample& sample : line.samples) {
        if (area.Contains({sample.x, sample.y}))
            sample.state = ProfileSampleState::Excluded;
    }
}

TVPWZoneInfo MakeProfileLine(const ThermoViewSettings& image, int zoneIndex)
{
    TVPWZoneInfo line{.zoneIndex = zoneIndex};
    if (zoneIndex < 0 || zoneIndex >= std::ssize(image.zones))
        return line;
    SetProfileLine(line, image.zones[static_cast<std::size_t>(zoneIndex)]);
    for (const ZoneInfo& zone : image.zones) {
        if (zone.computation == ZoneComputation::Ignore)
            ExcludeProfileSamples(line, zone);
    }
    return line;
}

void FeedProfileFrame(TVPWZoneInfo& line, const ThermalFrame& frame, const ThermoViewSettings& image)
{
    if (frame.pixels.empty() || frame.pixels.size() < image.FrameSize())
        return;
    for (ProfileSample& sample : line.samples) {
        if (sample.x < 0 || sample.x >= image.width || sample.y < 0 || sample.y >= image.height)
            continue;
        const float temperature = image.PixelTemperature(frame.pixels, sample.x, sample.y);
        const bool isValid = std::isfinite(temperature);
        sample.value = isValid ? temperature : 0;
        if (sample.state != ProfileSampleState::Excluded)
            sample.state = isValid ? ProfileSampleState::Valid : ProfileSampleState::NotMeasured;
    }
}
