#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text WidthColumn{2508, "Width"};
inline constexpr Text ZoneComputationColumn{2786, "Computation"};
inline constexpr Text ZoneMean{2787, "Mean"};
inline constexpr Text NumberOfNewZones{2793, "Number of new zones, insert position?"};
inline constexpr Text ZoneColumn{2794, "Zone"};
inline constexpr Text CannotStartThermoview{2906, "Cannot start thermoview"};
inline constexpr Text AlarmThermoWindow{2911, "Alarm thermo window"};
inline constexpr Text AcknowledgeThermoAlarm{2912, "Alarm acknlowledge"};
inline constexpr Text ImageDataIncomplete{2921, "Some invalid data were found. Not all scans are available!"};
inline constexpr Text ValueForAveraging{2931, "Value for averaging"};
inline constexpr Text AverageOfTheLower{2933, "Average of the lower"};
inline constexpr Text SelectZones{2995, "Select zones"};
inline constexpr Text SelectProfileType{2997, "Select type of profile window"};
inline constexpr Text ChannelProfileButton{2998, "Channel profile window"};
inline constexpr Text ZoneProfileButton{2999, "IR zones profile window"};
inline constexpr Text ZoneProfilesTitle{3000, "Profiles of thermo zones"};
inline constexpr Text MinimumCurve{3029, "Minimum"};
inline constexpr Text ProfilesNotAvailable{3061, "Profiles selected for this window are not available"};
inline constexpr Text MaximumCurve{3102, "Maximum"};
inline constexpr Text ImageWindow{3108, "Image window"};
inline constexpr Text EmissivityColumn{3126, "Emissivity"};
inline constexpr Text ThermoDisconnecting{3129, "Disconnecting..."};
inline constexpr Text ZoneConfigurationTopic{3470, "Configuration_of_zones"};
} // namespace text
