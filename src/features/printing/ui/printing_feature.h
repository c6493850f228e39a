#pragma once

#include <memory>

/// Offers the designer, and connects the layout choice for as long as the result lives.
std::shared_ptr<void> RegisterPrintLayouts();
