#include "engine/thermal/thermal_frame.h"

void FrameBuffer::Store(const ThermalFrame& frame)
{
    const std::scoped_lock lock(m_mutex);
    m_frame = frame;
    ++m_number;
}

bool FrameBuffer::CopyTo(ThermalFrame& target) const
{
    const std::scoped_lock lock(m_mutex);
    if (m_number > 0)
        target = m_frame;
    return m_number > 0;
}

std::uint64_t FrameBuffer::Number() const
{
    const std::scoped_lock lock(m_mutex);
    return m_number;
}
