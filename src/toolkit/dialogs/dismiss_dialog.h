#pragma once

/// Ends the dialog or menu on top, so that whatever waits for it goes on. False when there is none. GUI thread only.
bool DismissDialog();
