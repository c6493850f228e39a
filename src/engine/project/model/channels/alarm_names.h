#pragma once

#include "engine/project/model/channels/channel.h"

#include <QString>

// The names of alarm types and levels. A number outside its table gives an empty text.

/// As in lists: "H + OFL".
QString AlarmTypeListText(AlarmType type);
/// As in the channel dialog's combo box: "H+OFL".
QString AlarmTypeComboText(AlarmType type);
/// As in alarm names, printouts and the audit trail: "HO".
QString AlarmTypeShortName(AlarmType type);

/// As in the delay dialog: "0->1 or 1->0".
QString AlarmEventText(AlarmEventKind kind);
/// As in printouts: "0->1+1->0".
QString AlarmEventShortName(AlarmEventKind kind);

/// Type and 1-based level, such as "H1"; the type is the latched one while there is one. The device level is named
/// for the device's alarm code, and numbered with `deviceAlarmIndex` when that is not negative.
QString FormatAlarmName(const Channel& channel, int level, int deviceAlarmIndex = -1);
