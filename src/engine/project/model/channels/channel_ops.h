#pragma once

#include "engine/project/model/channels/channel.h"

#include <QString>

#include <cstdint>

// Operations on one channel.

class CProject;

/// Stores the formula, in upper case outside double quotes. Returns its length.
int ChangeMathString(Channel& channel, const QString& formula);

/// The `ValueFormat` bit that `FormatMeasurementValue` needs for the channel's number format.
int GetFormatFlags(const Channel& channel);
/// For texts without exponents, as `DecimalsWithoutExponent`.
int GetPlainDecimals(const Channel& channel, double value);

struct AlarmColor {
    Color color = 0;
    bool active = false;
    AckState ackState = AckState::None;
};

/// The colour of the most important active level, else the channel's own. Looks at one level, or at all of them
/// when `level` is not a level index. Without an active level, `ackState` tells of a gone, unacknowledged alarm.
AlarmColor GetAlarmColor(const Channel& channel, int level = -1);

/// The colour of the alarm level that a status byte names, else `defaultColor`.
Color GetStatusColor(const Channel& channel, std::uint8_t status, Color defaultColor);

/// The label of the channel's device; empty for math channels.
QString GetDeviceName(const Channel& channel);
/// The display name of its device, such as "MODBUS - 1" or "MATH".
QString GetChannelDeviceName(const Channel& channel);

/// "MATH", "MATHSAVE" or the input name.
QString GetSourceName(const Channel& channel);

/// Whether the device lists the channel's input. Math and file-import channels always have theirs.
bool IsInputAvailable(const Channel& channel);

/// The channel's display flag; a math channel also needs a compiled formula.
bool WantsGraphicOutput(const Channel& channel);
bool WantsDigitalDisplay(const Channel& channel);

/// What the channel shows in user column 0 to 14: "On" or "Off", its device's serial number, or the entered text.
QString GetChannelColumnText(const CProject& project, const Channel& channel, int userColumn);

void SetLimitText(Channel& channel, int level, float limit);
void SetDelayText(Channel& channel, int level, float seconds);

/// Derives `ALARM_FLAG_HAS_MESSAGE` and `ALARM_FLAG_HAS_OUTPUT` from the level's actions.
void UpdateLevelActionFlags(Channel& channel, const CProject& project, int level);

/// Takes the channel into the active dynamic alarm file or out of it, switching its two band levels.
void SetBufferSelection(Channel& channel, bool selected);

/// The device that the channel is configured for.
DeviceId DeviceOf(const Channel& channel);
