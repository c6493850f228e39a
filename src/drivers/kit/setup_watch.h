#pragma once

#include "drivers/kit/driver_call.h"

#include <atomic>
#include <functional>
#include <stop_token>
#include <utility>

enum class SetupAnswer {
    None, ///< Silence, a refusal, or nothing that makes sense.
    Partial,
    Complete, ///< The last question of a round.
};

/// Notices that somebody chooses another range at an instrument that stays connected. After a scan, when there is time
/// before the next one, it asks short questions about the setup as a job (device_jobs.h). An instrument that does not
/// answer them is soon left in peace. Measurement thread.
class SetupWatch {
public:
    /// Asks one question, counted from 0 in each round, and compares the answer by `KeepsChannelTable` or the like. It
    /// is repeated when that finds a change.
    /// Whatever time-out it sets, it waits no longer than the next scan allows.
    using Question = std::function<SetupAnswer(const DriverCall&, int number)>;

    /// One that is connected for each scan only is asked first: true when that has begun.
    bool BeginScan(const DriverCall& call, const Question& ask);
    /// A scan has come, whose exchange with the instrument has taken so long.
    void ScanDone(const DriverCall& call, double exchangeSeconds, const Question& ask);
    /// The instrument has not answered the scan's request as it should. One that does so behind each question is not
    /// asked again.
    void RequestFailed() { m_harmedScans += std::exchange(m_hasAsked, false); }
    /// A poll waits for the questions. It may come sooner than the interval tells, since projects scan at times of
    /// their own.
    void NoteWaitingScan() { m_isScanWaiting = true; }
    /// Whether an answer has not come since the last call, and may still do so.
    bool TakeSilence() { return std::exchange(m_wasSilent, false); }
    /// The connection is a new one.
    void Restart() { m_failures = 0; }

private:
    bool IsDue(const DriverCall& call) const;
    bool Start(const DriverCall& call, double end, const Question& ask);
    bool HasTime(const DeviceInterfaceData& device, double end) const;
    void AskWhileTimeIsLeft(const DriverCall& call, double end, const Question& ask, const std::stop_token& stop);
    /// False when the next question has to wait.
    bool TakeAnswer(SetupAnswer answer, bool isChanged, bool isLate);

    int m_question = 0;
    bool m_isDoubtful = false; ///< The last answer has told of a change, which the same question is to confirm.
    int m_failures = 0;        ///< Since the last round that found the setup unchanged.
    bool m_hasMatched = false; ///< There was such a round.
    bool m_wasSilent = false;
    bool m_hasAsked = false;      ///< Since the last scan.
    int m_harmedScans = 0;        ///< In a row, of those that followed a question.
    double m_questionSeconds = 0; ///< What a question is expected to take.
    double m_nextQuestion = 0;
    std::atomic<bool> m_isScanWaiting = false;
};
