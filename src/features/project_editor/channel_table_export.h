#pragma once

// The channel table as a file for spreadsheets: fields separated by ';', never quoted, lines ended by LF. GUI thread.

#include "common/busy.h"
#include "features/project_editor/config_session.h"

/// A header line and a line for each marked channel, or for all when none is marked. In the code page.
QByteArray FormatChannelTable(
    const ConfigSession& session, const WorkReport& report = [](double) {});
/// Tells the user when the file cannot be written. False also when he has cancelled, which leaves the file as it was.
bool ExportChannelTable(const ConfigSession& session, const QString& path);
