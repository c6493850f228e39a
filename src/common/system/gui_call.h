#pragma once

#include <functional>
#include <stop_token>

/// Has the GUI thread run `work`, and waits for it: a worker's way to read what only that thread may read. False when
/// `work` has thrown, or when the stop came first, after which it is never run. Hold no lock. Any thread.
bool CallOnGuiThread(const std::stop_token& stop, const std::function<void()>& work);
