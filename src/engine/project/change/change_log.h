#pragma once

// The audit records for a change of a project's configuration. GUI thread.

#include <QString>

class CProject;

/// Writes one record for each difference between the project and its new configuration, unless the project has never
/// recorded anything. Returns the comment that the records share.
QString LogConfigurationChanges(CProject& project, const CProject& configuration);

/// `ProjectSettings::changeComment` for the server that will write the records: the comment, and who gave it.
QString MakeChangeNote(const QString& comment);

/// The settings as the records name them.
QString FormatDataReduction(const CProject& project);
QString FormatAutoTimes(const CProject& project);
