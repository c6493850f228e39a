#pragma once

/// Enters the statistics window into the window registry. It takes a `StatisticsRequest`, asks for the time range if
/// that has none, and computes before it opens; without data it does not open.
void RegisterStatisticWindow();
