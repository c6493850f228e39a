#pragma once

// Writing one value into a column of all marked channels. Plain values go through grid_cells.h. GUI thread.

#include "features/project_editor/config_session.h"

/// What "Channel options" edits.
struct ChannelOptions {
    ChannelType type = ChannelType::Standard;
    double integratorMaximum = 0;
    NumberFormat numberFormat = NumberFormat::Automatic;
    QString sqlColumnName;
};

ChannelOptions GetChannelOptions(const Channel& channel);
void SetChannelOptions(ConfigSession& session, Channel& channel, const ChannelOptions& options);
/// Empty, or letters, digits and '_' that do not begin with a digit.
bool IsValidSqlColumnName(const QString& name);

bool MayRunBlockOperation(const ConfigSession& session, ConfigColumn column);

/// Tells the user when the device is unknown.
void SetMarkedDevices(ConfigSession& session, DeviceId device);
/// The distinct devices of the marked channels that have inputs to choose from.
std::vector<DeviceId> GetMarkedDevices(const ConfigSession& session);
/// Only the marked channels of that device.
void SetMarkedInputs(ConfigSession& session, DeviceId device, const QString& inputName);
void SetMarkedAlarmValues(ConfigSession& session, const AlarmBlockChanges& changes);
/// The alarm groups, and the switches of the alarm outputs, stay the channel's own.
void CopyAlarmsToMarked(ConfigSession& session, const Channel& source);
/// The names only.
void CopyOutputsToMarked(ConfigSession& session, const Channel& source);
