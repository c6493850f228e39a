#pragma once

#include <memory>

/// Connects `WindowLayouts` for as long as the result lives. GUI thread only.
std::shared_ptr<void> RegisterWindowLayouts();
