#pragma once

#include <QStringList>

/// Removes project files with all that belongs to them, after a question. Open projects and those of other owners
/// stay. While the audit trail is on, so does one that could not be archived. GUI thread.
void RemoveProjectsOnDisk(const QStringList& files);
