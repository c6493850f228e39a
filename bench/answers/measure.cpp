#include "answers/measure.h"

#include "trend/samples.h"

#include <QCoreApplication>
#include <QEvent>

#include <cstdio>
#include <ctime>

namespace {

constexpr double LongestPause = 400;
bool g_limitMissed = false;

/// What this thread has used of a processor, in milliseconds.
double WorkDone()
{
    timespec used{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
    return 1e3 * static_cast<double>(used.tv_sec) + 1e-6 * static_cast<double>(used.tv_nsec);
}

struct Pause {
    double time = 0;
    double work = 0;
};

/// Notes the longest time between two rounds of the event loop.
class PauseMeter : public QObject {
public:
    PauseMeter() { Wait(); }
    Pause Longest()
    {
        Note();
        return m_longest;
    }

protected:
    void customEvent(QEvent*) override
    {
        Note();
        Wait();
    }

private:
    void Wait() { QCoreApplication::postEvent(this, new QEvent(QEvent::User)); }

    void Note()
    {
        const auto now = std::chrono::steady_clock::now();
        const double work = WorkDone();
        m_longest.time = std::max(m_longest.time, std::chrono::duration<double, std::milli>(now - m_last).count());
        m_longest.work = std::max(m_longest.work, work - m_lastWork);
        m_last = now;
        m_lastWork = work;
    }

    std::chrono::steady_clock::time_point m_last = std::chrono::steady_clock::now();
    double m_lastWork = WorkDone();
    Pause m_longest;
};

} // namespace

void Measure(const QByteArray& name, const std::function<void()>& work)
{
    QCoreApplication::processEvents();
    PauseMeter meter;
    const double total = Milliseconds([&work] {
        work();
        // What it has left for the windows to do, such as their painting.
        QCoreApplication::processEvents();
    });
    const Pause longest = meter.Longest();
    const bool met = longest.time <= LongestPause;
    g_limitMissed |= !met;
    std::printf("%-36s %6.0f ms, without an answer for at most %4.0f ms (%4.0f ms of work): %s\n", name.constData(),
                total, longest.time, longest.work, met ? "met" : "MISSED");
    std::fflush(stdout);
}

bool WasLimitMissed()
{
    return g_limitMissed;
}
