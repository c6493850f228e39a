#pragma once

#include <QString>
#include <QStringList>

#include <optional>

/// How the user learns of a crash.
enum class CrashNotice {
    None,    ///< the service: it only ends, and is started again
    Message, ///< a message box that waits for the user
    Picture, ///< the splash picture, for ten seconds
};

/// From now on a crash appends a report to this file, leaves a dump beside it, saves the buffered trace and ends the
/// process with status 1.
/// Start-up calls it at once, and again when the log folder is known. Main thread only.
void InstallCrashCapture(const QString& reportPath, CrashNotice notice);

/// A crashed process cannot show a window, so it starts the program anew to do that. main() calls this first, with
/// its QApplication made; a result is the status to end with.
std::optional<int> ShowCrashMessageAndExit(const QStringList& arguments);
/// Whether that is one of the arguments that ask for this.
bool IsCrashNoticeSwitch(const QString& argument);
