#pragma once

#include "features/project_editor/config_session.h"

enum class CommitResult {
    Saved, ///< the session may close without a question
    InvalidSampleRate,
    Refused, ///< by a check, a script or the user; the document is as it was
    NotWritten,
};

enum class ServerUpdate {
    Taken,
    Refused,
    None, ///< it may still take the change
};

/// Checks the edited configuration, hands it to the document and to its measurement, writes the project file and
/// tells all who depend on it. Any reason for a failure has been shown, and the edits are kept. While it waits for a
/// server it keeps the windows alive. GUI thread.
CommitResult CommitConfiguration(ConfigSession& session);

/// Has the server take over what the view's project file holds, but for what others have changed there meanwhile.
/// `changes` has the bits of its request. Waits as `CommitConfiguration` does, and shows nothing.
ServerUpdate StoreOnServer(CProject& view, int changes = 0);

/// Whether a new project may keep the path that a plug-in has given it. As the file dialog does it, the user is asked
/// before it replaces another project, and told when it may not. GUI thread.
bool MayTakeName(const CProject& newProject);
/// What an earlier project of its name has left. Formula files that the new one uses may carry the name too.
void RemoveStaleFiles(const CProject& newProject);
