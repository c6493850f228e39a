#pragma once

// The audit records for a change of a project's configuration. GUI thread.

#include "common/flags.h"
#include "engine/audit/audit_record.h"

#include <QStringList>

class CProject;
enum class ChangeMark : std::uint32_t;

/// Writes one record for each difference between the project and its new configuration, unless the project has never
/// recorded anything. Returns the comment that the records share.
QString LogConfigurationChanges(CProject& project, const CProject& configuration);

/// `ProjectSettings::changeComment` for the server that will write the records: the comment, who gave it, and what the
/// settings do not tell of the change.
QString MakeChangeNote(const QString& comment, Flags<ChangeMark> marks = {}, const QStringList& alarmActions = {});

/// Who has written such a comment, and what he has typed.
AuditTexts ReadOriginator(const QString& changeNote);

/// The settings as the records name them.
QString FormatDataReduction(const CProject& project);
QString FormatAutoTimes(const CProject& project);
