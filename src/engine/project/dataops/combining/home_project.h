#pragma once

class CProject;
class QString;

/// Adds what the project recorded in the alternative saving directory to the project at `homePath`, and moves it back
/// there. A file is deleted only once it has arrived; after a failure the project stays where it is, and the next call
/// goes on with what is left. For a remote view its server does that. Save thread or GUI thread, while no data of the
/// project are being written.
bool CombineWithHomeProject(CProject& project, const QString& homePath, bool silent);
