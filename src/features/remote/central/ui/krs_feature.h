#pragma once

#include <functional>
#include <memory>

/// Serves `KRSClient`, while the result lives, and the command "KRS settings...". `reloadUserFile` is called on any
/// thread when the server has a new user file.
std::shared_ptr<void> RegisterCentralServer(std::function<void()> reloadUserFile);
