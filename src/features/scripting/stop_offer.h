#pragma once

#include "common/busy.h"
#include "common/time/clock.h"

#include <QObject>

#include <atomic>
#include <chrono>
#include <optional>

struct ScriptInfo;

/// While a script keeps the windows from working, or the program from ending, it lets the user end that script. Once
/// the script handles events of its own, say in a dialog, the window goes.
class StopOffer {
public:
    StopOffer(const ScriptInfo& script, std::chrono::milliseconds patience) : m_script(script), m_patience(patience) {}
    ~StopOffer() { CloseWindow(); }

    /// Another thread, now and then. Whether the windows have stood still for too long.
    bool IsDue();
    /// Whether the script has a window open that waits for an answer, also while others run in between.
    bool AwaitsUser() const { return m_awaitsUser; }
    /// GUI thread. Handles the events; false once the user wants the script to end.
    bool Update();

private:
    void NoteEvents();
    void CloseWindow();

    const ScriptInfo& m_script;
    std::chrono::milliseconds m_patience;
    std::atomic<double> m_lastEvents = GetPerformanceSeconds();
    std::atomic<bool> m_hasPosted = false;
    std::atomic<bool> m_awaitsUser = false;
    bool m_updating = false;
    std::optional<BusyWindow> m_window;
    QObject m_guiThread;
};
