#pragma once

// The dialogs behind the cells and the headings of the grid. GUI thread.

#include "features/project_editor/config_session.h"

/// A button or colour cell was pressed.
void EditCellInDialog(ConfigSession& session, Channel& channel, ConfigColumn column);
/// The list of the devices, or of the inputs of the channel's device, with their descriptions.
void RunCellChooser(ConfigSession& session, Channel& channel, ConfigColumn column);
/// Asks for one value and writes it into the column of all marked channels. Nothing happens without the right.
void RunBlockOperation(ConfigSession& session, ConfigColumn column);
