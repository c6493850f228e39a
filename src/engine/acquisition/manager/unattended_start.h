#pragma once

// What the start of a project list and the resumption of running projects share. GUI thread.

#include "common/busy.h"
#include "engine/project/runtime/start_options.h"

#include <atomic>
#include <vector>

class CProject;

// The first number of the service's status text.
inline constexpr int ServiceAutostarting = 10;
inline constexpr int ServiceReady = 100;
inline constexpr int ServiceStartingList = 200;

/// Marks the program as busy with starting several projects, and tidies up after them.
class SeveralStarts {
public:
    explicit SeveralStarts(std::atomic<bool>& loadingProjects);
    ~SeveralStarts();
    SeveralStarts(const SeveralStarts&) = delete;
    SeveralStarts& operator=(const SeveralStarts&) = delete;

private:
    std::atomic<bool>& m_loadingProjects;
    WaitCursor m_cursor;
};

/// The rounds in which projects that did not start are tried again.
class RetryRounds {
public:
    RetryRounds();

    bool IsFirst() const { return m_round == 0; }
    bool HasRetriesLeft() const { return m_round < m_delays.size(); }
    /// While retries are left a start is silent, and suspends no device by itself.
    StartOptions Options() const;
    /// Shows "name..." or "name TRY: 2" in the status bar.
    void ShowProgress(const QString& name, unsigned colour) const;
    /// Waits for the next round. False when there is none, or the user has pressed the Pause key.
    bool WaitForNext();

private:
    std::vector<int> m_delays; ///< seconds
    std::size_t m_round = 0;
};

/// Keeps the windows alive meanwhile. False when the user has pressed the Pause key.
bool WaitUnlessPaused(double seconds);
bool IsPausePressed();

/// Lifts the suspension that an earlier run left on the project's devices, if the start-up keys say so.
void UnsuspendDevices(const CProject& project);
void ForgetReportedSuspensions();

/// True when the user lets the program go on, or lets the count-down run out.
bool AskToContinue(const Text& what);

void PostOnlineLayout(const CProject& project, double delaySeconds);
void ScheduleBarUpdate();
/// After the last start: the control bars and the status bar.
void RefreshBars();
