#pragma once

// Closing projects on behalf of a user. GUI thread only.

#include <QString>

class CProject;

/// Those that neither run, nor are edited, nor belong to a batch unit, as far as that user may close them.
void CloseIdleProjects(const QString& userName, const QString& userId, bool askedByClient);
/// Of a remote view it asks whether the server's project is to close too.
void CloseProjectInteractive(CProject& project);
/// A client asks whether the server's idle projects are to close too.
void CloseAllProjectsCommand();
