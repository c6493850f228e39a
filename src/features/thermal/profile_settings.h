#pragma once

// What a temperature profile shows: the temperatures along lines of a thermal image. Plain values.

#include "common/flags.h"
#include "common/geometry/color.h"
#include "engine/thermal/thermo_view_settings.h"

#include <array>

enum class ProfileSampleState : std::int32_t {
    NotMeasured = -1,
    Excluded = 0, ///< in a zone that is ignored
    Valid = 1,
};

/// A pixel of a line.
struct ProfileSample {
    int x = 0;
    int y = 0;
    float value = 0; ///< in degrees
    ProfileSampleState state = ProfileSampleState::NotMeasured;
};

/// One line of a profile.
struct TVPWZoneInfo {
    int zoneIndex = 0;
    int deviceIndex = -1; ///< whose images it follows; -1 for those of the window that it was opened from
    bool active = true;   ///< drawn
    std::vector<ProfileSample> samples;
    Color color = 0;
    int penWidth = 1;
    QString name; ///< the user's comment
};

/// Without any, the scale is the user's.
enum class ProfileScaling : std::uint32_t {
    Automatic = 0x8,
    HoldExtremes = 0x100,
    AroundAverage = 0x800,
};

enum class ProfileStatistic : std::int32_t {
    Maximum,
    Average,
    Minimum
};

/// A curve over all lines that are shown.
struct ProfileStatisticCurve {
    bool active = true;
    int penWidth = 2;
    Color color = 0;
    QString name = {};
};

struct ProfileSettings {
    float scaleMin = 0; ///< in degrees
    float scaleMax = 0;
    float averagePlus = 10;
    float averageMinus = 10;
    Flags<ProfileScaling> scaling = {};
    int xFirst = 0; ///< of a profile without a fixed number of points
    int xLast = 0;
    int xDivisions = 0; ///< one more than the axis has; 0: automatic
    int points = 0;     ///< to which each line is condensed; 0: one for each pixel
    QString temperatureUnit = QStringLiteral("°C");
    std::vector<TVPWZoneInfo> zones;
    /// By `ProfileStatistic`.
    std::array<ProfileStatisticCurve, 3> statistics{{{.color = 0x000080}, {.color = 0x00FFFF}, {.color = 0x800000}}};
};

/// Takes the pixels of the zone's line, none of them measured yet.
void SetProfileLine(TVPWZoneInfo& line, const ZoneInfo& zone);
/// Leaves out what lies in the zone. Its right and bottom edges do not belong to it.
void ExcludeProfileSamples(TVPWZoneInfo& line, const ZoneInfo& ignored);
/// The line of a zone, without the pixels that the image's other zones exclude.
TVPWZoneInfo MakeProfileLine(const ThermoViewSettings& image, int zoneIndex);
/// Takes the temperatures of an image. Pixels outside it keep theirs.
void FeedProfileFrame(TVPWZoneInfo& line, const ThermalFrame& frame, const ThermoViewSettings& image);
