#include "toolkit/printing/print_server.h"

#include "common/busy.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"

#include <QPrinterInfo>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

namespace {

class PrintServer {
public:
    bool Ask(const std::function<void()>& question, PrinterHaste haste)
    {
        std::unique_lock lock(m_mutex);
        const bool isWaitedFor = !m_late || haste == PrinterHaste::Needed;
        const auto patience = isWaitedFor ? LongestWait() : Clock::duration(0);
        const auto isIdle = [this] { return !m_busy; };
        // Each question is waited for only once: one after another may find a server that says nothing.
        if (m_answered.wait_until(lock, m_asked + patience, isIdle)) {
            m_busy = true;
            m_asked = Clock::now();
            std::thread([this, question] { Run(question); }).detach();
            if (m_answered.wait_until(lock, m_asked + patience, isIdle))
                return true;
        }
        if (!std::exchange(m_late, true))
            WriteLogLine("The print server does not answer.");
        return false;
    }

    bool HasJustAnswered()
    {
        const std::scoped_lock lock(m_mutex);
        return IsAnswerGood();
    }

    bool IsSlow()
    {
        const std::scoped_lock lock(m_mutex);
        return m_lastAnswer > Patience;
    }

private:
    using Clock = std::chrono::steady_clock;

    static constexpr std::chrono::seconds Patience{2};
    /// What takes longer is as good as no answer: the windows would stand still for as long with each printout.
    static constexpr std::chrono::seconds SlowestAnswer{10};
    static constexpr std::chrono::seconds GoodFor{1};

    bool IsAnswerGood() const { return m_answeredAt && Clock::now() - *m_answeredAt < GoodFor; }

    /// One that has just answered is slow rather than silent: the next question may take it many more steps.
    Clock::duration LongestWait() const { return IsAnswerGood() ? SlowestAnswer : Patience + m_lastAnswer; }

    void Run(const std::function<void()>& question)
    {
        const auto start = Clock::now();
        Guarded("PrintServer", question);
        const std::scoped_lock lock(m_mutex);
        m_busy = false;
        const auto now = Clock::now();
        m_late = m_late && now - start > Patience;
        if (now - start <= SlowestAnswer) {
            m_lastAnswer = now - start;
            m_answeredAt = now;
        }
        m_answered.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_answered;
    bool m_busy = false;
    bool m_late = false;
    Clock::time_point m_asked;
    Clock::duration m_lastAnswer{0}; ///< how long it took
    std::optional<Clock::time_point> m_answeredAt;
};

/// Never destroyed: a question may outlast the program.
PrintServer& ThePrintServer()
{
    static PrintServer& server = *new PrintServer;
    return server;
}

constexpr std::chrono::milliseconds LookPause{50};

} // namespace

bool AskPrintServer(const std::function<void()>& question, PrinterHaste haste)
{
    return ThePrintServer().Ask(question, haste);
}

bool DoesPrintServerAnswer(PrinterHaste haste)
{
    return ThePrintServer().HasJustAnswered() || AskPrintServer([] { QPrinterInfo::defaultPrinterName(); }, haste);
}

bool IsPrintServerSlow()
{
    return !AskPrintServer([] { QPrinterInfo::defaultPrinterName(); }) || ThePrintServer().IsSlow();
}

bool CanMakePrinter()
{
    if (DoesPrintServerAnswer())
        return true;
    if (IsServiceMode() || WorkForOthers::IsOn()) // Nobody could cancel.
        return false;
    BusyWindow window("Printing", 1, {BusyFlag::NoProgressBar, BusyFlag::Modal});
    while (window.Update(0, "Waiting for the print server...")) {
        std::this_thread::sleep_for(LookPause);
        if (DoesPrintServerAnswer(PrinterHaste::CanWait))
            return true;
    }
    return false;
}
