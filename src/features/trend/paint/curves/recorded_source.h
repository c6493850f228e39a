#pragma once

#include <cstdint>

struct GraphState;

/// Under Fast display: how many scans lie from one that is drawn to the next. At most 1 means all.
std::int64_t ThinningStep(const GraphState& state, std::int64_t blockCount);
