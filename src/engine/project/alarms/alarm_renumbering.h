#pragma once

#include "engine/project/model/channels/formula_references.h"

#include <QString>

class CProject;

/// Gives the alarms in a file of that project the numbers that its channels have in a copy with fewer of them, and
/// drops those of the others. False when the file could not be rewritten. Any thread.
bool RenumberAlarmFile(const QString& file, const CProject& project, const ChannelRenumbering& renumber);
