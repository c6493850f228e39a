#pragma once

#include <QString>

/// The main window's title: version, data source, batch session, user and active project. GUI thread only.
QString ComposeMainTitle();

/// What the user calls a remote connection: its host, "Service" or "Local".
QString ConnectionName(int connection);
