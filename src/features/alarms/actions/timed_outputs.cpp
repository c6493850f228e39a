#include "features/alarms/actions/timed_outputs.h"

#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"

#include <algorithm>

namespace {

bool IsKnownOutput(const QString& name)
{
    const auto outputs = DigitalOutputList();
    return std::any_of(outputs.begin(), outputs.end(), [&](const DigitalOutputInfo& output) {
        return output.name.compare(name, Qt::CaseInsensitive) == 0;
    });
}

} // namespace

void TimedOutputs::Add(const AAMOutputInfo& output, bool unlessQueued)
{
    if (!IsKnownOutput(output.name))
        return;
    std::scoped_lock lock(m_mutex);
    const auto hasName = [&](const Pulse& pulse) { return pulse.output.name == output.name; };
    if (!unlessQueued || std::ranges::none_of(m_work, hasName))
        m_incoming.push_back({output});
}

bool TimedOutputs::HasPulses()
{
    std::scoped_lock lock(m_mutex);
    return !m_work.empty() || !m_incoming.empty();
}

void TimedOutputs::HandleOutputs(TimeValue now)
{
    if (RequestStates(now))
        SetDigitalOutputs();
    std::scoped_lock lock(m_mutex);
    std::erase_if(m_work, [](const Pulse& pulse) { return pulse.done; });
    m_work.insert(m_work.end(), m_incoming.begin(), m_incoming.end());
    m_incoming.clear();
}

/// Needs no lock: other threads read only the names in the work list.
bool TimedOutputs::RequestStates(TimeValue now)
{
    bool changed = false;
    for (Pulse& pulse : m_work) {
        // A clock that was set back ends the pulse.
        if (pulse.start && now >= *pulse.start && now < *pulse.start + pulse.output.duration)
            continue;
        if (pulse.start)
            pulse.done = true;
        else
            pulse.start = now;
        const bool goesOn = std::ranges::any_of(m_work, [&](const Pulse& other) {
            return other.start && !other.done && other.output.name.compare(pulse.output.name, Qt::CaseInsensitive) == 0;
        });
        // Somebody may have switched it off by hand meanwhile.
        if (pulse.done && goesOn)
            continue;
        SetDigitalOutputByName(pulse.output.name, !pulse.done, true);
        changed = true;
    }
    return changed;
}
