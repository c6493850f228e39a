#pragma once

#include <QStringList>

/// The settings in effect as lines of text: "**Heading:", "*Caption:" and values. It holds no password, and only what
/// is on pages that the logged-in user may open. GUI thread.
QStringList BuildSettingsReport();

/// Writes those lines, each ended by a line feed.
bool WriteSettingsReport(const QString& path);
