#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// The camera behind the stand-in of FLIR's control.
struct FlirStandIn {
    static constexpr int Width = 32;
    static constexpr int Height = 24;

    std::atomic<bool> present = true;
    std::atomic<bool> sendsImages = true;
    std::atomic<int> emptyImages = 0; ///< that many are all zero

    std::mutex mutex;
    std::map<int, double> numbers = {{8, 273.15}, {9, 773.15}, {12, 1}, {14, 100}, {66, Width}, {67, Height}};
    std::vector<std::string> calls;
};
