#pragma once

/// False asks the desktop to keep its screen saver off; true leaves it to the user's own setting again, as does the
/// end of the process. Cheap when nothing changes, so the main timer may call it. GUI thread only.
void SetScreenSaverActive(bool on);

/// Asks the desktop to start its screen saver now. GUI thread only.
void StartScreenSaver();
