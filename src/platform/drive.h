#pragma once

#include <QByteArray>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include <sys/types.h>

namespace platform {

enum class DriveCall {
    Normal,
    CleanUp, ///< Made once the drive answers again, though the caller is told of a failure.
};

enum class DriveKind {
    Server,
    Program, ///< which may answer one call after the other
    Disk,    ///< of this computer, such as one with NTFS. Only its file system is in a program.
};

/// A network drive or the like, whose calls may never come back: when the server is off, no error comes. Another thread
/// makes them, and each caller waits for its own answer, however slow the drive is. Only when a drive has answered
/// nothing at all for ten seconds do its callers go on without. Until the calls that they have left behind have come
/// back, all others to that drive fail at once, so that none overtakes them. It stays valid after it was unmounted. Any
/// thread.
class Drive {
public:
    /// It counts as silent after `longestSilence`.
    Drive(QByteArray root, DriveKind kind, std::chrono::milliseconds longestSilence,
          std::function<void()> beforeCall = {});

    /// The one for which this thread makes a call; null without one.
    static Drive* BeingCalled();

    const QByteArray& Root() const { return m_root; }
    DriveKind Kind() const { return m_kind; }
    /// Keeps those apart that lock a file on it.
    std::mutex& ShareLock() { return m_shareLock; }

    /// False, with ETIMEDOUT as the last error, when the drive is silent. `work` must own what it uses.
    bool MakeCall(const std::function<void()>& work, DriveCall kind);
    /// Waits until it answers. False when it is silent.
    bool Await();
    /// Whether calls to it fail at once. Waits for nothing.
    bool IsSilent() const { return m_leftBehind > 0; }
    /// Whether it has been silent for another five seconds. Whoever would lose something else waits that long.
    bool IsLongSilent();
    /// Whether it owes an answer that may yet come, so that a thread that serves others as well puts off what needs the
    /// drive. Asks it, but waits only for a moment.
    bool IsLate();

private:
    using Clock = std::chrono::steady_clock;

    struct Call {
        const Clock::time_point start = Clock::now();
        bool isDone = false;
        Clock::time_point end = {}; ///< once it is done
        bool isLeftBehind = false;
        pid_t thread = 0;
        std::optional<long> sleeps; ///< how often the thread had waited at the last look
    };

    // Under the lock.
    std::shared_ptr<Call> Begin(const std::function<void()>& work);
    bool IsGivenUp(const std::shared_ptr<Call>& call);
    void Ask();
    void LookForSign(Call& call);
    void NoteSign(const Call& call);
    Clock::duration SilenceOf(const Call& call) const;
    Clock::duration LongestSilence() const;

    void Run(Call& call, const std::function<void()>& work);

    const QByteArray m_root;
    const DriveKind m_kind;
    const std::function<void()> m_beforeCall;
    const std::chrono::milliseconds m_longestSilence;
    std::mutex m_shareLock;

    std::mutex m_lock;
    std::condition_variable m_answered;
    Clock::time_point m_lastSign;      ///< of life
    Clock::duration m_usualSilence{0}; ///< between two of them lately
    std::atomic<int> m_leftBehind = 0;
    std::vector<std::shared_ptr<Call>> m_callsLeftBehind;
    std::shared_ptr<Call> m_question;
    bool m_isLate = false; ///< with the answer to the question
    std::vector<std::function<void()>> m_cleanUps;
};

/// What is begun without an answer must not end with one: a file may have been taken for missing. So while this lives,
/// a drive that has once been silent towards the thread stays so.
class DriveWork {
public:
    DriveWork();
    DriveWork(const DriveWork&) = delete;
    DriveWork& operator=(const DriveWork&) = delete;
    ~DriveWork();

    bool HasMetSilence() const { return !m_silent.empty(); }

private:
    friend class Drive;

    DriveWork* m_outer;
    std::vector<const Drive*> m_silent;
};

} // namespace platform
