#pragma once

#include <memory>

/// Enters the analysis window and the two lists into the window registry, and serves their print jobs for as long as
/// the result lives.
std::shared_ptr<void> RegisterConsumption();
