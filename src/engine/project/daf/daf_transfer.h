#pragma once

// Dynamic alarm files know channels by their positions, and their curves have the project's block layout, so they must
// be rewritten for another list of channels. GUI thread. Channels are matched by their unique ids. A file that is
// missing or unreadable already is passed over.

class CProject;

/// Gives a copy of the project files of its own.
bool CopyDAFs(const CProject& source, CProject& copy);

/// Before the project takes the configuration over: rewrites its files where need be, and the entries of the
/// configuration with them.
bool AdaptDAFs(const CProject& project, CProject& configuration);
