#pragma once

#include "common/time/time_value.h"

#include <atomic>
#include <cstdint>

enum class WriteErrorState : std::int32_t {
    None,
    Failing,
    Reported
};
enum class FreeSpaceState : std::int32_t {
    Normal,
    LowReported,
    FullReported
};

/// How the writing of a project's data files goes. The save thread's, under the save manager's lock, but for the
/// atomics.
struct SaveTarget {
    std::atomic<WriteErrorState> writeError{WriteErrorState::None};
    std::atomic<FreeSpaceState> freeSpace{FreeSpaceState::Normal}; ///< set back when a measurement is prepared
    std::atomic<bool> inAlternativeFolder{false};                  ///< `ProjectSettings::home` says where it belongs
    std::atomic<bool> underMaintenance{false};                     ///< its data files are being edited: writes wait
    TimeValue lastFreeSpaceCheck = 0;
    TimeValue lastHomeCheck = 0;
};
