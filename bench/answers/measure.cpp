#include "answers/measure.h"

#include "trend/samples.h"

#include <QCoreApplication>
#include <QEvent>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <thread>
#include <unistd.h>

namespace {

constexpr double LongestPause = 100;
bool g_limitMissed = false;
std::atomic<long> g_last = 0;
void Watch()
{
    static std::thread* t = new std::thread([] {
        long reported = 0;
        while (true) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            const long last = g_last;
            const long now = std::chrono::steady_clock::now().time_since_epoch().count();
            if (last && last != reported && now - last > 120'000'000) {
                reported = last;
                char command[200];
                std::snprintf(command, sizeof command,
                              "gdb -p %d -batch -ex 'thread apply all bt 25' >> /tmp/speed3-home/bt.txt 2>/dev/null",
                              getpid());
                std::printf("  [stalled, trace taken]\n");
                (void)!std::system(command);
            }
        }
    });
    (void)t;
}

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
        g_last = now.time_since_epoch().count();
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
    if (qEnvironmentVariableIsSet("WATCH"))
        Watch();
    PauseMeter meter;
    const double total = Milliseconds([&work] {
        work();
        // What it has left for the windows to do, such as their painting.
        QCoreApplication::processEvents();
    });
    const Pause longest = meter.Longest();
    g_last = 0;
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
