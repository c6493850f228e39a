#pragma once

// Making and opening the projects that the user sees. GUI thread only.

#include "common/flags.h"

#include <QStringList>

#include <memory>
#include <optional>

class CProject;

enum class NewProjectResult {
    Nothing,
    Configuring,
    Kept
};

/// Asks for a template, makes the project and opens its configuration window.
NewProjectResult CreateNewProject(std::optional<int> batchUnit = std::nullopt);

enum class OpenDocumentFlag : unsigned {
    NoBarUpdate = 0x1,
    QuietIfMissing = 0x2,
};

/// Null when nothing was opened. Offers a newer local copy of the configuration, and closes the other project unless
/// several may be open.
std::shared_ptr<CProject> OpenDocumentFile(const QString& path, Flags<OpenDocumentFlag> flags = {});

/// Where a project is to be made or opened: a remote connection, or -1 for this program. Nothing when cancelled.
std::optional<int> SelectProjectServer(bool alwaysAsk = false);
/// The same for what only a server can do, so this program as the target has the user asked; -1 when cancelled.
int SelectRemoteServer();

/// Newest first, at most 15.
QStringList RecentFiles();
void AddToRecentFileList(const QString& path);
void RemoveRecentFile(const QString& path);
/// A file that cannot be opened stays in the list.
void OnOpenRecentFile(const QString& path);
