#include "toolkit/printing/print_server.h"

#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"

#include <QPrinterInfo>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

namespace {

class PrintServer {
public:
    bool Ask(const std::function<void()>& question, PrinterHaste haste)
    {
        std::unique_lock lock(m_mutex);
        const bool isWaitedFor = !m_late || (haste == PrinterHaste::Needed && !m_busy);
        const auto end = Clock::now() + (isWaitedFor ? Patience : std::chrono::seconds(0));
        const auto isIdle = [this] { return !m_busy; };
        if (m_answered.wait_until(lock, end, isIdle)) {
            m_busy = true;
            std::thread([this, question] { Run(question); }).detach();
            if (m_answered.wait_until(lock, end, isIdle))
                return true;
        }
        if (!std::exchange(m_late, true))
            WriteLogLine("The print server does not answer.");
        return false;
    }

private:
    using Clock = std::chrono::steady_clock;

    static constexpr std::chrono::seconds Patience{2};

    void Run(const std::function<void()>& question)
    {
        const auto start = Clock::now();
        Guarded("PrintServer", question);
        const std::scoped_lock lock(m_mutex);
        m_busy = false;
        m_late = m_late && Clock::now() - start > Patience;
        m_answered.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_answered;
    bool m_busy = false;
    bool m_late = false;
};

} // namespace

bool AskPrintServer(const std::function<void()>& question, PrinterHaste haste)
{
    // Never destroyed: a question may outlast the program.
    static PrintServer& server = *new PrintServer;
    return server.Ask(question, haste);
}

bool DoesPrintServerAnswer()
{
    return AskPrintServer([] { QPrinterInfo::defaultPrinterName(); });
}

bool CanMakePrinter()
{
    const bool answers = DoesPrintServerAnswer();
    if (!answers)
        ServiceMessageText("The print server does not answer.");
    return answers;
}
