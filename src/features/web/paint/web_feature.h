#pragma once

#include <memory>

/// The web server with its pictures and its objects for scripts, connected for as long as the result is kept.
[[nodiscard]] std::shared_ptr<void> RegisterWebServer();
