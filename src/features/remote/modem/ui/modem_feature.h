#pragma once

#include <memory>

/// Serves the command "Remote connection". Calls that are still connected end with the result.
std::shared_ptr<void> RegisterModemConnection();

/// The program does not close while one is. GUI thread.
bool IsModemConnectionActive();
