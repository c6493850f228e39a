#pragma once

/// Enters `WindowKind::Configuration` into the window registry. Whoever opens the window takes the project's lock
/// first (`TakeConfigLock`); the window releases it. GUI thread.
void RegisterConfigurationWindow();
