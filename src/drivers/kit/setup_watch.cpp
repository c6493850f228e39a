#include "drivers/kit/setup_watch.h"

#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"

#include <QScopeGuard>

#include <algorithm>

namespace {

// In seconds.
constexpr double PauseBetweenRounds = 10;
constexpr double PauseAfterFailure = 60;
/// A poll that gives every record loses nothing when it comes a little late.
constexpr double RecordsCanWait = 0.2;

constexpr int MostFailures = 3;
// For questions that the scan has to wait for. The rest of a long round follows before the next ones.
constexpr double ShareBeforeScan = 0.25; ///< Of the interval.
constexpr double LatestBeforeScan = 2;
/// A list of channels is longer than a scan of them.
constexpr double ExchangesPerQuestion = 3;

/// Its scan waits for the answers, and others on its port for the scan.
bool IsAskedBeforeScan(const DriverCall& call)
{
    return call.device.autoRun.openOnDemand != 0;
}

bool IsWanted(const DeviceInterfaceData& device)
{
    return device.onlineSuspendCount > 0 || device.measurementHold != OutputState::None || device.requestBusy != 0;
}

double SecondsToNextPoll(const DeviceInterfaceData& device)
{
    /// A poll waits that long for a job.
    constexpr double DelayOfContinuousPolls = 0.25;
    return device.autoRun.autoRunMode == AutoRunMode::Always ? DelayOfContinuousPolls : device.PollInterval();
}

} // namespace

bool SetupWatch::IsDue(const DriverCall& call) const
{
    return m_failures < MostFailures && m_harmedScans < MostFailures && GetPerformanceSeconds() >= m_nextQuestion &&
           !TheEngine().channelsUnknown[call.index];
}

bool SetupWatch::BeginScan(const DriverCall& call, const Question& ask)
{
    return IsAskedBeforeScan(call) && IsDue(call) &&
           Start(call, GetPerformanceSeconds() + call.device.sampleInterval * ShareBeforeScan, ask);
}

void SetupWatch::ScanDone(const DriverCall& call, double exchangeSeconds, const Question& ask)
{
    if (std::exchange(m_hasAsked, false))
        m_harmedScans = 0;
    if (IsAskedBeforeScan(call) || !IsDue(call))
        return;
    const double now = GetPerformanceSeconds();
    const double sinceStart = GetLocalTimeSeconds() - call.device.callStart;
    const double nextScan =
        now + SecondsToNextPoll(call.device) - sinceStart + (call.device.synchronisedRecords ? RecordsCanWait : 0);
    m_questionSeconds = std::max(m_questionSeconds, ExchangesPerQuestion * exchangeSeconds);
    Start(call, nextScan, ask);
}

bool SetupWatch::Start(const DriverCall& call, double end, const Question& ask)
{
    if (GetPerformanceSeconds() + m_questionSeconds >= end) {
        // It may have been slow by chance.
        m_questionSeconds /= 2;
        return false;
    }
    m_isScanWaiting = false;
    const auto job = [=, this](const DriverCall& jobCall, const std::stop_token& stop) {
        AskWhileTimeIsLeft(jobCall, end, ask, stop);
        return true;
    };
    std::function<bool()> canWait;
    if (!IsAskedBeforeScan(call))
        canWait = [this, end, &device = call.device] { return HasTime(device, end); };
    return StartDeviceJob(call.index, job, canWait);
}

bool SetupWatch::HasTime(const DeviceInterfaceData& device, double end) const
{
    return GetPerformanceSeconds() + m_questionSeconds < end && !m_isScanWaiting && !IsWanted(device);
}

void SetupWatch::AskWhileTimeIsLeft(const DriverCall& call, double end, const Question& ask,
                                    const std::stop_token& stop)
{
    const auto restoreTimeout = qScopeGuard([&] { ApplyDevicePortTimeout(call.index, call.device.timeout); });
    const auto isPortPolled = [&call] { return !IsAskedBeforeScan(call) && IsDevicePortPolled(call.index); };
    const double latest = IsAskedBeforeScan(call) ? GetPerformanceSeconds() + LatestBeforeScan : end;
    bool goesOn = true;
    for (double now = GetPerformanceSeconds();
         goesOn && HasTime(call.device, end) && !isPortPolled() && !stop.stop_requested();) {
        const PortTimeoutLimit limit((end - now) / 2);
        ApplyDevicePortTimeout(call.index, call.device.timeout);
        call.block.parameter = m_isDoubtful ? 0 : ComparesOnly;
        call.block.status = DEV_STATUS_CONTINUE;
        m_hasAsked = true;
        const SetupAnswer answer = ask(call, m_question);
        const double start = std::exchange(now, GetPerformanceSeconds());
        m_questionSeconds = std::max(m_questionSeconds, now - start);
        const bool isChanged =
            call.block.status == DEV_STATUS_CONFIG_DIFFERS || TheEngine().channelsUnknown[call.index];
        goesOn = TakeAnswer(answer, isChanged, now > end) && (now < latest || m_isDoubtful);
    }
}

bool SetupWatch::TakeAnswer(SetupAnswer answer, bool isChanged, bool isLate)
{
    m_wasSilent = answer == SetupAnswer::None;
    if (m_wasSilent || isLate) {
        ++m_failures;
        m_nextQuestion = GetPerformanceSeconds() + PauseAfterFailure;
        return false;
    }
    if (isChanged && !std::exchange(m_isDoubtful, !m_isDoubtful))
        return true;
    if (isChanged) {
        m_question = 0;
        // It may answer in another way than when the program reads its channels.
        m_failures += !m_hasMatched;
        return false;
    }
    m_isDoubtful = false;
    if (answer == SetupAnswer::Partial) {
        ++m_question;
        return true;
    }
    m_question = 0;
    m_failures = 0;
    m_hasMatched = true;
    m_nextQuestion = GetPerformanceSeconds() + PauseBetweenRounds;
    return false;
}
