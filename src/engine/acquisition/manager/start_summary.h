#pragma once

#include "common/flags.h"
#include "engine/project/model/project_flags.h"

#include <QStringList>

class CProject;

// What the user is told of a project before and while it runs. GUI thread.

/// The settings that will act during a run, separated by commas.
QString FormatSpecialSettings(const CProject& project);

/// The outputs that the project has, of which a test run may switch some on.
Flags<TestAction> AvailableTestActions(const CProject& project);

/// Status, start time, stop time, last scan and last saving; none unless the project is in measurement.
QStringList FormatProjectStatus(const CProject& project);
