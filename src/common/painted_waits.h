#pragma once

#include "common/prompts.h"

#include <memory>

/// While it lives, the user-interface thread keeps the windows painted whenever it waits for a socket, a serial line or
/// the end of a pause, and nothing else runs there (see `OnlyPainting`). Hold no lock that painting needs. Does nothing
/// on other threads and in the service.
class PaintedWaits {
public:
    /// With a task, a progress window opens when it takes long, also for each `BusyWindow` within. Its Cancel ends
    /// every wait as if the time had passed.
    explicit PaintedWaits(const PromptText& task = {});
    PaintedWaits(const PaintedWaits&) = delete;
    PaintedWaits& operator=(const PaintedWaits&) = delete;
    ~PaintedWaits();

    bool WasCancelled() const { return m_cancelled; }

    /// For a question to the user: while it lives, no window opens over it.
    class Interruption;

    /// Shows a part of the work in the window of that task; null while there is none.
    static std::unique_ptr<ProgressDisplay> JoinTask();

private:
    class JoinedDisplay;

    static bool TakeTurn();
    void Paint();

    /// The one that acts. A task goes before those without one. User-interface thread.
    static inline PaintedWaits* s_current = nullptr;

    PromptText m_task;
    bool m_acts = false;
    PaintedWaits* m_before = nullptr;
    std::unique_ptr<ProgressDisplay> m_window;
    double m_start = 0;
    double m_lastPaint = 0;
    bool m_painting = false;
    bool m_cancelled = false;
};

class PaintedWaits::Interruption {
public:
    Interruption();
    Interruption(const Interruption&) = delete;
    Interruption& operator=(const Interruption&) = delete;
    ~Interruption();

private:
    PaintedWaits* m_interrupted;
};
