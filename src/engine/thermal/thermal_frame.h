#pragma once

#include "common/geometry/rect.h"
#include "common/time/time_value.h"

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

/// A line of equal temperature.
struct IsoInfo {
    bool openLine = false; ///< It meets the edge of the image.
    float level = 0;       ///< Its temperature.
    std::vector<Point> points;
};

/// One image, with what was found in it. Its pixels lie row by row from the top, as its `ThermoViewSettings` say.
struct ThermalFrame {
    TimeValue time = 0;
    int width = 0;
    int height = 0;
    std::vector<std::byte> pixels;
    std::vector<IsoInfo> isotherms; ///< of a 2-D field
};

/// The newest image of a camera, between the thread that takes it and those that show it. Any thread.
class FrameBuffer {
public:
    /// Copies the frame; once it holds one of that size it allocates nothing for the pixels.
    void Store(const ThermalFrame& frame);
    /// False, and nothing is copied, before the first image.
    bool CopyTo(ThermalFrame& target) const;
    /// Calls `read` with the image, which may be empty, in place. It must be quick.
    template <class Reader>
    void Read(Reader read) const
    {
        const std::scoped_lock lock(m_mutex);
        read(m_frame);
    }
    /// Counts the stored images, so that one can tell a new one without copying it.
    std::uint64_t Number() const;

private:
    mutable std::mutex m_mutex;
    ThermalFrame m_frame;
    std::uint64_t m_number = 0;
};
