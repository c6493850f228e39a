#pragma once

#include <memory>

/// Connects the layout choice for as long as the result lives.
std::shared_ptr<void> RegisterPrintLayouts();
