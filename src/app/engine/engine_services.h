#pragma once

#include "common/time/time_value.h"

#include <memory>

/// The engine, put together. While it lives, every interface that the engine itself serves is connected; it owns the
/// save, measurement, gap-filling and alarm-action threads. The application, the tools and the tests each make one, on
/// the main thread, before they open a project.
class EngineServices {
public:
    /// Registers and initialises the drivers. Starts no thread.
    EngineServices();
    /// Calls `Stop`.
    ~EngineServices();
    EngineServices(const EngineServices&) = delete;
    EngineServices& operator=(const EngineServices&) = delete;

    /// Starts the threads. Returns once the measurement thread has published its clock.
    void Start();
    /// Removes the projects that still run, releases the devices, ends the threads and writes what waits to be saved.
    /// False when some of that could not be written.
    bool Stop();

    /// One pass of the measurement thread, on the calling thread. Only while the threads are not started. Returns the
    /// time of the next one that is needed.
    TimeValue RunMeasurementPass();

private:
    struct Parts;
    std::unique_ptr<Parts> m_parts;
};
