#pragma once

#include "common/time/clock.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/model/project.h"

#include <algorithm>
#include <chrono>
#include <cmath>

inline double PreciseUtcSeconds()
{
    return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

/// Notes how long after its time each scan starts.
class LatenessProbe : public PluginHooks {
public:
    explicit LatenessProbe(double seconds) { m_lateness.resize(static_cast<std::size_t>(seconds * 1000)); }

    void Begin() { m_active = true; }

    bool DLLAllowScan(CProject& project) override
    {
        const TimeValue due = project.run.schedule.lastScanTime + project.settings.interval.seconds;
        if (m_active && m_count < m_lateness.size())
            m_lateness[m_count++] = PreciseUtcSeconds() + m_clockOffset - due;
        return true;
    }

    /// After the measurement thread has ended, or no longer calls it.
    double Percentile99()
    {
        m_lateness.resize(m_count);
        std::ranges::sort(m_lateness);
        return m_lateness.empty() ? 0 : m_lateness[m_count * 99 / 100];
    }

private:
    const double m_clockOffset = std::round(GetLocalTimeSeconds() - PreciseUtcSeconds());
    std::atomic<bool> m_active = false;
    std::vector<double> m_lateness;
    std::size_t m_count = 0;
};
