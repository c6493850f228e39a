#pragma once

#include <QStringList>

// What earlier runs of a project left in the alternative folder, because they ended before its home was back. Save
// thread or GUI thread, while nothing is written at home.

class CProject;

/// Adds them to the project at `homePath`, oldest first; `project` itself stays where it is. Gives those that are left.
QStringList BringLeftoversHome(const CProject& project, const QString& homePath);

void ReportLeftovers(const QStringList& paths);
