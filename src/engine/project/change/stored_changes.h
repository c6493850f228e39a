#pragma once

class CProject;

/// Before a start or an edit, whose save would replace it: an idle project takes what another program has stored in its
/// file since it was opened here. One that was changed here, too, and is yet to be saved, stays as it is. GUI thread.
void TakeStoredChanges(CProject& project);
