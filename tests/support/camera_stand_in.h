#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>

/// The cameras behind the stand-in of a maker's library. Pixel (x, y) has 20 + x + y / 2 degrees.
struct CameraStandIn {
    static constexpr int Width = 16;
    static constexpr int Height = 12;

    static float Temperature(int pixel) { return 20.0f + pixel % Width + static_cast<float>(pixel / Width) / 2; }

    std::atomic<bool> isPresent = true;
    std::atomic<bool> hangs = false; ///< while it is asked for an image
    std::atomic<bool> sendsImages = true;
    std::atomic<int> firstPixel = -1; ///< in place of its own
    std::atomic<double> focus = 50;

    std::mutex mutex;
    std::set<int> open; ///< by the library's numbers
    std::map<int, double> numbers;
    std::string calls;

    void Note(const std::string& call)
    {
        const std::scoped_lock lock(mutex);
        calls += call + ' ';
    }
    std::string TakeCalls()
    {
        const std::scoped_lock lock(mutex);
        return std::exchange(calls, {});
    }
};
