#pragma once

// The channel table as a file for spreadsheets: fields separated by ';', never quoted, lines ended by LF. GUI thread.

#include "features/project_editor/config_session.h"

/// A header line and a line for each marked channel, or for all when none is marked. In the code page.
QByteArray FormatChannelTable(const ConfigSession& session);
/// Tells the user when the file cannot be written.
bool ExportChannelTable(const ConfigSession& session, const QString& path);
