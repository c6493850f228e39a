#pragma once

#include "common/prompts.h"

#include <functional>
#include <memory>

// What a long operation uses to show that it is working and to keep the windows alive. Any thread; without windows
// nothing is shown and nobody cancels.

/// A progress window with a Cancel button, open as long as the object lives.
class BusyWindow {
public:
    BusyWindow(const PromptText& caption, double total, Flags<BusyFlag> flags = {});

    /// Shows `done` of the total and, when it is not empty, the status text. False once the user has cancelled.
    /// Cheap enough for every record of a loop; it also keeps the windows alive, so no pumping is needed beside it.
    bool Update(double done, const QString& status = {});

private:
    std::unique_ptr<ProgressDisplay> m_display;
    double m_total;
    int m_percent = -1;
    double m_lastRefresh = 0;
    bool m_cancelled = false;
};

/// How far the work is, from 0 to 1. Throws `WorkCancelled` once the user has cancelled.
using WorkReport = std::function<void(double done)>;
using LongWork = std::function<void(const WorkReport&)>;
struct WorkCancelled {};

/// Returns when the work is done, and passes on what it throws. For the user-interface thread another one does it,
/// while the windows stay painted and nothing else runs there (see `OnlyPainting`): to the caller it is as if this
/// thread had done it. So the work shows and asks nothing. When it takes long, a progress window opens.
void DoLongWork(const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work);

/// A window with one text and no buttons, open as long as the object lives.
class MessageWindow {
public:
    MessageWindow(const PromptText& caption, const PromptText& text, int animation = 0, int picture = 0);

    void SetText(const PromptText& text);

private:
    std::unique_ptr<ProgressDisplay> m_display;
};

/// Shows the wait cursor while it lives; does nothing on a worker thread or in the service.
class WaitCursor {
public:
    WaitCursor();
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
    ~WaitCursor();

private:
    bool m_shown;
};

/// Marks, while it lives, an operation that pumps messages itself, so that no second pump loop starts inside it.
class BusySection {
public:
    BusySection();
    BusySection(const BusySection&) = delete;
    BusySection& operator=(const BusySection&) = delete;
    ~BusySection();
};

int GetBusyDepth();

/// On the user-interface thread, handles the pending events and, with `runIdle`, at most every 50 ms the idle work.
/// On every thread it calls the idle callback.
PumpResult PumpOneMessage(bool runIdle = false);
void PumpPendingMessages(bool runIdle = false);

/// Called by every pump and every progress update, so that a hardware watchdog stays fed. May be empty.
void SetIdleCallback(std::function<void()> callback);
