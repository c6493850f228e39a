#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <atomic>
#include <cstdint>
#include <optional>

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

/// An append that failed and may have left a part of its data behind.
struct PendingWrite {
    QString path;
    std::int64_t length = 0; ///< of the file before it
    std::int64_t dataSize = 0;
};

/// How the writing of a project's data files goes. The save thread's, under the save manager's lock, but for the
/// atomics.
struct SaveTarget {
    std::atomic<WriteErrorState> writeError{WriteErrorState::None};
    std::atomic<FreeSpaceState> freeSpace{FreeSpaceState::Normal}; ///< set back when a measurement is prepared
    std::atomic<bool> inAlternativeFolder{false};                  ///< `ProjectSettings::home` says where it belongs
    std::atomic<int> underMaintenance{0};                          ///< how many are editing its data files: writes wait
    std::atomic<bool> homeLoadErrorReported{false};
    std::atomic<bool> retryAtOnce{false};     ///< somebody waits for the data: until the next attempt to write them
    std::optional<PendingWrite> pendingWrite; ///< to a data file at home: cut back before more is added to it
    TimeValue lastFreeSpaceCheck = 0;
    TimeValue lastHomeCheck = 0;
};
