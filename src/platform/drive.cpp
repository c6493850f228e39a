#include "platform/drive.h"

#include "platform/file_error.h"
#include "platform/process.h"
#include "platform/stop_signal.h"
#include "platform/wait_turns.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <deque>
#include <string_view>
#include <system_error>
#include <thread>
#include <utility>

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace platform {

using namespace std::chrono_literals;

namespace {

thread_local Drive* calledDrive = nullptr;
thread_local DriveWork* currentWork = nullptr;

/// Threads that wait for the next call, and end when none comes. Never destroyed, since some may hang when the program
/// ends. A new thread for each call would make it take two to four times as long.
class CallThreads {
public:
    void Run(std::function<void()> call)
    {
        const std::scoped_lock lock(m_lock);
        if (m_idle <= static_cast<int>(m_calls.size()))
            std::thread([this] { Loop(); }).detach();
        m_calls.push_back(std::move(call));
        m_called.notify_one();
    }

private:
    void Loop()
    {
        constexpr auto LongestRest = 30s;
        SetThreadName("DriveCalls");
        std::unique_lock lock(m_lock);
        while (true) {
            ++m_idle;
            const bool called = m_called.wait_for(lock, LongestRest, [this] { return !m_calls.empty(); });
            --m_idle;
            if (!called)
                return;
            {
                const std::function<void()> call = std::move(m_calls.front());
                m_calls.pop_front();
                lock.unlock();
                call();
            }
            lock.lock();
        }
    }

    std::mutex m_lock;
    std::condition_variable m_called;
    std::deque<std::function<void()>> m_calls;
    int m_idle = 0;
};

CallThreads& TheCallThreads()
{
    static CallThreads& threads = *new CallThreads;
    return threads;
}

/// How often the thread has begun to wait for something.
long CountSleeps(pid_t thread)
{
    constexpr std::string_view Name = "\nvoluntary_ctxt_switches:";
    std::array<char, 4096> status;
    const QByteArray path = "/proc/self/task/" + QByteArray::number(thread) + "/status";
    const int file = open(path.constData(), O_RDONLY | O_CLOEXEC);
    const ssize_t size = file >= 0 ? read(file, status.data(), status.size()) : 0;
    close(file);
    const std::string_view text(status.data(), std::max<ssize_t>(size, 0));
    const std::size_t at = text.find(Name);
    return at != text.npos ? std::atol(text.data() + at + Name.size()) : 0;
}

/// Whatever comes back, an error as well, is an answer.
std::function<void()> SmallQuestion(const QByteArray& root)
{
    return [root] {
        struct statvfs status;
        statvfs(root.constData(), &status);
    };
}

} // namespace

Drive::Drive(QByteArray root, DriveKind kind, std::chrono::milliseconds longestSilence,
             std::function<void()> beforeCall)
    : m_root(std::move(root)), m_kind(kind), m_beforeCall(std::move(beforeCall)), m_longestSilence(longestSilence)
{
}

Drive* Drive::BeingCalled()
{
    return calledDrive;
}

/// Null when the computer has no more threads.
std::shared_ptr<Drive::Call> Drive::Begin(const std::function<void()>& work)
{
    const auto call = std::make_shared<Call>();
    try {
        TheCallThreads().Run([this, call, work] { Run(*call, work); });
    } catch (const std::system_error&) {
        return nullptr;
    }
    return call;
}

void Drive::Run(Call& call, const std::function<void()>& work)
{
    std::unique_lock lock(m_lock);
    call.thread = gettid();
    lock.unlock();
    calledDrive = this;
    if (m_beforeCall)
        m_beforeCall();
    work();
    lock.lock();
    while (call.isLeftBehind && m_leftBehind == 1 && !m_cleanUps.empty()) {
        const std::vector<std::function<void()>> cleanUps = std::exchange(m_cleanUps, {});
        lock.unlock();
        for (const auto& cleanUp : cleanUps)
            cleanUp();
        lock.lock();
    }
    NoteSign(call);
    m_leftBehind -= call.isLeftBehind;
    std::erase_if(m_callsLeftBehind, [&](const auto& other) { return other.get() == &call; });
    call.isDone = true;
    call.end = Clock::now();
    m_answered.notify_all();
    calledDrive = nullptr;
}

bool Drive::IsGivenUp(const std::shared_ptr<Call>& call)
{
    if (call->isDone || SilenceOf(*call) < LongestSilence())
        return false;
    if (!std::exchange(call->isLeftBehind, true)) {
        ++m_leftBehind;
        m_callsLeftBehind.push_back(call);
    }
    return true;
}

/// A call may need many answers, or a long one. So a small question tells whether the drive is alive.
void Drive::Ask()
{
    if (m_question && !m_question->isDone)
        return;
    m_question = Begin(SmallQuestion(m_root));
}

Drive::Clock::duration Drive::SilenceOf(const Call& call) const
{
    return Clock::now() - std::max(m_lastSign, call.start);
}

/// A drive that takes seconds for each answer may first have to give others that nobody waits for.
Drive::Clock::duration Drive::LongestSilence() const
{
    return std::clamp<Clock::duration>(m_usualSilence * 4, m_longestSilence, m_longestSilence * 2);
}

void Drive::NoteSign(const Call& call)
{
    if (m_leftBehind == 0) // else the drive was silent, not slow
        m_usualSilence = std::max<Clock::duration>(SilenceOf(call), m_usualSilence * 9 / 10);
    m_lastSign = Clock::now();
}

void Drive::LookForSign(Call& call)
{
    const auto silence = SilenceOf(call);
    if (silence < m_longestSilence / 10)
        return;
    // A program may answer one after the other, so that a question delays the call, and is late itself. But a thread
    // that waits for it goes to sleep once for each answer.
    const bool isServer = m_kind == DriveKind::Server;
    const long sleeps = !isServer && call.thread != 0 ? CountSleeps(call.thread) : 0;
    if (std::exchange(call.sleeps, sleeps).value_or(sleeps) != sleeps)
        NoteSign(call);
    else if (isServer || silence > LongestSilence() * 7 / 10)
        Ask();
}

bool Drive::MakeCall(const std::function<void()>& work, DriveCall kind)
{
    std::unique_lock lock(m_lock);
    const auto wasSilent = [this] { return currentWork && std::ranges::count(currentWork->m_silent, this) > 0; };
    const auto fail = [this] {
        if (currentWork)
            currentWork->m_silent.push_back(this);
        return FailWith(ETIMEDOUT);
    };
    if (m_leftBehind > 0 && kind == DriveCall::CleanUp)
        m_cleanUps.push_back(work);
    if (m_leftBehind > 0 || (wasSilent() && kind != DriveCall::CleanUp))
        return fail();
    const std::shared_ptr<Call> call = Begin(work);
    if (!call) {
        lock.unlock();
        work();
        return true;
    }
    while (!call->isDone) {
        if (IsGivenUp(call))
            return fail();
        LookForSign(*call);
        m_answered.wait_for(lock, HasWaitTurn() ? WaitTurnInterval
                                                : std::min<std::chrono::milliseconds>(m_longestSilence / 10, 1s));
        if (Clock::now() - call->start > 100ms && IsStopRequested())
            AskForStopTime();
        if (!call->isDone && HasWaitTurn()) {
            lock.unlock();
            TakeWaitTurn();
            lock.lock();
        }
    }
    return !wasSilent() || FailWith(ETIMEDOUT);
}

bool Drive::Await()
{
    return MakeCall(SmallQuestion(m_root), DriveCall::Normal);
}

bool Drive::IsLongSilent()
{
    const std::scoped_lock lock(m_lock);
    for (const std::shared_ptr<Call>& call : m_callsLeftBehind)
        LookForSign(*call);
    return !m_callsLeftBehind.empty() && SilenceOf(*m_callsLeftBehind.front()) >= m_longestSilence * 3 / 2;
}

bool Drive::IsLate()
{
    constexpr std::chrono::milliseconds Moment = 300ms;
    std::unique_lock lock(m_lock);
    // An answer that came after the last caller had gone on counts for the next one, whatever its file.
    if (std::exchange(m_isLate, false) && m_question && m_question->isDone)
        m_question->end = Clock::now();
    // The system may answer other calls by itself for a while. The shorter the drive takes, the sooner it is asked
    // again: it may have fallen silent since.
    constexpr int AnswersToRest = 10;
    const auto isFresh = [&](const Call& question) {
        const Clock::duration rest = (question.end - question.start) * AnswersToRest;
        return question.isDone && Clock::now() - question.end <= std::min<Clock::duration>(rest, Moment);
    };
    if (m_leftBehind > 0 || (m_question && isFresh(*m_question)))
        return false;
    Ask();
    const std::shared_ptr<Call> question = m_question;
    const auto hasAnswered = [&] { return m_leftBehind > 0 || question->isDone; };
    m_isLate = question && !m_answered.wait_for(lock, Moment, hasAnswered) && !IsGivenUp(question);
    return m_isLate;
}

DriveWork::DriveWork() : m_outer(std::exchange(currentWork, this)) {}

DriveWork::~DriveWork()
{
    currentWork = m_outer;
}

} // namespace platform
