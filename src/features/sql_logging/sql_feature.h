#pragma once

#include <memory>

/// Serves `SqlLogging` while the result lives.
std::shared_ptr<void> RegisterSqlLogging();
