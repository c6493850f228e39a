#pragma once

#include <functional>
#include <memory>

/// Connects the remote server and the remote client for as long as the result lives. `isServiceRunning` tells, on any
/// thread, whether a service works on this working folder.
std::shared_ptr<void> RegisterRemoteLink(std::function<bool()> isServiceRunning);
