#pragma once

/// Enters the numeric window into the window registry. Its parameters are a `NumViewSettings` or a `NumericRequest`.
void RegisterNumericWindow();
