#pragma once

// What the start of a project list and the resumption of running projects share. GUI thread.

#include "common/busy.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/device_tests.h"
#include "engine/acquisition/engine/start_request.h"
#include "engine/project/runtime/start_options.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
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
    /// How long this round waits for devices that do not answer. After the last one, somebody may look `later`.
    double DevicePatience(bool later) const;
    /// Shows "name..." or "name TRY: 2" in the status bar.
    void ShowProgress(const QString& name, unsigned colour) const;
    /// Waits for the next round. False when there is none, or the user has pressed the Pause key.
    bool WaitForNext();

private:
    std::vector<int> m_delays; ///< seconds
    std::size_t m_round = 0;
};

/// A project whose turn comes when its devices have been tested, so that a silent one holds up no other.
struct TestedStart {
    std::shared_ptr<CProject> project = {};
    std::optional<StartRequest> request = {}; ///< of the first round
    std::optional<DeviceTests> tests = {};
    bool isDue = false;

    /// Tests that are still under way since the last round go on.
    void Prepare();
    /// True once, as soon as the tests are over or `longest` has passed and there is no patience left.
    bool TakeTurn(std::chrono::milliseconds longest, bool hasPatience);
    /// Somebody has stopped the project before it measured.
    bool IsGivenUp() const { return request && request->IsGivenUp(); }
};

/// Keeps the windows alive meanwhile. False when the user has pressed the Pause key.
bool WaitUnlessPaused(double seconds);
bool IsPausePressed();

/// Starts the due ones among the entries, which derive from `TestedStart`, in the order in which their devices answer.
/// False when that was stopped by the Pause key or the end of the program.
template <class Entry, class Start>
bool StartInTurn(std::vector<Entry>& entries, double patienceSeconds, Start start)
{
    using Clock = std::chrono::steady_clock;
    // Most devices answer at once, and nothing else need happen before that.
    const Clock::time_point quietEnd = Clock::now() + std::chrono::milliseconds(300);
    const double begin = GetPerformanceSeconds();
    while (true) {
        const bool hasPatience = GetPerformanceSeconds() - begin < patienceSeconds;
        for (Entry& entry : entries) {
            const auto quiet = std::chrono::duration_cast<std::chrono::milliseconds>(quietEnd - Clock::now());
            if (entry.TakeTurn(std::max(quiet, std::chrono::milliseconds(0)), hasPatience))
                start(entry);
        }
        if (std::ranges::none_of(entries, &Entry::isDue))
            return true;
        constexpr double LookSeconds = 0.02;
        if (!WaitUnlessPaused(LookSeconds))
            return false;
    }
}

/// Lifts the suspension that an earlier run left on the project's devices, if the start-up keys say so.
void UnsuspendDevices(const CProject& project);
void ForgetReportedSuspensions();

/// True when the user lets the program go on, or lets the count-down run out.
bool AskToContinue(const Text& what);

void PostOnlineLayout(const CProject& project, double delaySeconds);
void ScheduleBarUpdate();
/// After the last start: the control bars and the status bar.
void RefreshBars();
