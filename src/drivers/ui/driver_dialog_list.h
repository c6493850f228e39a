#pragma once

/// Enters the dialogs of all drivers. A new driver adds its line here. GUI thread, at start-up.
void RegisterAllDriverDialogs();
