#pragma once

#include <memory>

/// Registers the online alarm window and, while the result lives, connects it to the main tick's alarm watch.
std::shared_ptr<void> RegisterAlarmWindowFeature();
