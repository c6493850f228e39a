#pragma once

// What each cell of the configuration grid shows, and what editing it does to the channel. GUI thread.

#include "features/project_editor/config_session.h"

enum class CellKind {
    Text,
    Check,
    List,
    EditableList,
    Color,
    Button,
    Computed, ///< a text that nobody edits
};

/// The visible columns in the order of the grid.
std::vector<ConfigColumn> GetColumnOrder(const ColumnLayout& layout);
QString GetColumnHeading(const CProject& project, ConfigColumn column);
/// Null for a standard column.
const UserColumnDef* FindUserColumn(const CProject& project, ConfigColumn column);
CellKind GetCellKind(const ConfigSession& session, ConfigColumn column);
int GetCellTextLimit(const CProject& project, ConfigColumn column);
/// Whether the user holds the right that the column needs.
bool MayEditColumn(const ConfigSession& session, ConfigColumn column);
/// The entries of a list column that are the same in every row; empty for the Channel column.
QStringList GetColumnChoices(const ConfigSession& session, ConfigColumn column);
/// By marker kind; empty for the three symbols, which are drawn.
QStringList MarkerNames();
/// By `NumberFormat`.
QStringList FormatNames();

/// Math channels lack some cells.
bool IsCellShown(const Channel& channel, ConfigColumn column);
bool IsCellEnabled(const ConfigSession& session, const Channel& channel, ConfigColumn column);
QString GetCellText(const ConfigSession& session, const Channel& channel, ConfigColumn column);
bool IsCellChecked(const ConfigSession& session, const Channel& channel, ConfigColumn column);
QStringList GetCellChoices(const ConfigSession& session, const Channel& channel, ConfigColumn column);
/// The place of the cell's value among those, or -1.
int GetCellChoice(const ConfigSession& session, const Channel& channel, ConfigColumn column);
/// The levels that are switched on, in at most that many characters.
QString FormatAlarmCaption(const Channel& channel, int maxLength);

// These mark the configuration as modified. They check no right, so that scripts can use them too.

/// False for a scale limit that is no number, which leaves the channel as it is.
bool SetCellText(ConfigSession& session, Channel& channel, ConfigColumn column, const QString& text);
void SetCellCheck(ConfigSession& session, Channel& channel, ConfigColumn column, bool checked);
/// A device has to pass `ValidateDeviceChange`; an input may bring its description along.
void SetCellChoice(ConfigSession& session, Channel& channel, ConfigColumn column, int index);
void SetChannelColor(ConfigSession& session, Channel& channel, Color color);
/// Changes only the channel, which need not be in the configuration yet.
void AssignDevice(ChannelSettings& channel, DeviceId device);
/// False unless the device is described or a math device.
bool SetChannelDevice(ConfigSession& session, Channel& channel, DeviceId device);
/// False unless the channel's device has that input.
bool SetChannelInputName(ConfigSession& session, Channel& channel, const QString& name);

/// Tells the user when the device is unknown.
bool ValidateDeviceChange(const ConfigSession& session, DeviceId device, const Channel& channel);
/// Keeps an input that the channel's device has, else takes its first.
void UpdateChannelName(const ConfigSession& session, Channel& channel);
