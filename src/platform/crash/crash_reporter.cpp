#include "platform/crash/crash_reporter.h"

#include "platform/crash/call_stack.h"
#include "platform/path_mapper.h"
#include "platform/process.h"

#include <QFile>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <memory>
#include <vector>

#include <dirent.h>
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr int CrashExitCode = 1;
constexpr int MaxThreads = 64;
constexpr unsigned ReportSeconds = 20;
constexpr unsigned SalvageSeconds = 3;
constexpr int HaltMilliseconds = 500;

struct SignalName {
    int number;
    const char* name;
};
constexpr SignalName FatalSignals[] = {{SIGSEGV, "ACCESS_VIOLATION"},   {SIGBUS, "IN_PAGE_ERROR"},
                                       {SIGILL, "ILLEGAL_INSTRUCTION"}, {SIGFPE, "INT_DIVIDE_BY_ZERO"},
                                       {SIGTRAP, "BREAKPOINT"},         {SIGABRT, "ABORT"}};

/// Everything the handler needs, made ready while the process is sound. Never freed: a crash can come at any time.
struct Prepared {
    CrashReporter reporter;
    QByteArray path;
    QByteArray computer;
    QByteArrayList arguments;
    std::vector<char*> argumentPointers;
};
std::atomic<const Prepared*> prepared = nullptr;

std::atomic<int> reportingThread = 0;
std::atomic<int> threadCount = 0;
std::array<CrashedThread, MaxThreads> threads;
std::array<CallStack, MaxThreads> stacks;
std::array<std::atomic<bool>, MaxThreads> captured;

int HaltSignal()
{
    return SIGRTMIN + 1;
}

/// The field has one name on x86-64 and another on ARM64.
QByteArray ProcessorField(const QByteArrayList& lines, const char* name, const char* nameOnArm)
{
    for (const QByteArray& line : lines) {
        const QByteArray found = line.left(line.indexOf(':')).trimmed();
        if (found == name || found == nameOnArm)
            return line.mid(line.indexOf(':') + 1).trimmed();
    }
    return {};
}

QByteArray DescribeComputer()
{
    utsname system{};
    uname(&system);
    QFile file("/proc/cpuinfo");
    const QByteArrayList lines = file.open(QIODevice::ReadOnly) ? file.readAll().split('\n') : QByteArrayList();
    const auto field = [&](auto... names) { return ProcessorField(lines, names...); };
    const QByteArrayList rows{QByteArray("OS type: ") + system.sysname,
                              QByteArray("OS version: ") + system.release + ' ' + system.version,
                              "Number of processors: " + QByteArray::number(sysconf(_SC_NPROCESSORS_ONLN)),
                              "Processor type: " + field("vendor_id", "CPU implementer") + ", stepping " +
                                  field("stepping", "CPU revision") + ", model " + field("model", "CPU part") +
                                  ", instruction family " + field("cpu family", "CPU architecture"),
                              "Processor name: " + field("model name", "Model"),
                              "Processor features: " + field("flags", "Features").toUpper().replace(" ", ", ")};
    return "        " + rows.join("\r\n        ") + "\r\n";
}

void CaptureThisThread(const void* context)
{
    const int slot = threadCount++;
    if (slot >= MaxThreads)
        return;
    threads[slot].id = gettid();
    threads[slot].context = context;
    prctl(PR_GET_NAME, threads[slot].name);
    CaptureInterruptedStack(stacks[slot]);
    captured[slot] = true;
}

[[noreturn]] void StandStill()
{
    for (;;)
        pause();
}

void OnHalt(int, siginfo_t*, void* context)
{
    CaptureThisThread(context);
    StandStill();
}

void HaltOtherThreads()
{
    const int folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    alignas(dirent64) char entries[4096];
    int expected = 1;
    for (ssize_t size; (size = getdents64(folder, entries, sizeof entries)) > 0;) {
        for (ssize_t at = 0; at < size;) {
            const auto* entry = reinterpret_cast<const dirent64*>(entries + at);
            const int id = std::atoi(entry->d_name);
            expected += id > 0 && id != gettid() && tgkill(getpid(), id, HaltSignal()) == 0;
            at += entry->d_reclen;
        }
    }
    const auto allCaptured = [&] {
        return std::all_of(captured.begin(), captured.begin() + std::min(expected, MaxThreads), std::identity{});
    };
    for (int waited = 0; waited < HaltMilliseconds && !allCaptured(); ++waited)
        usleep(1000);
}

const char* NameOf(int signal)
{
    for (const SignalName& fatal : FatalSignals) {
        if (fatal.number == signal)
            return fatal.name;
    }
    return "UNKNOWN TYPE";
}

void WriteReport(const Prepared& setup, int signal, int lastError)
{
    const int descriptor = open(setup.path.constData(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    const ReportWriter report(descriptor < 0 ? STDERR_FILENO : descriptor);
    report.Write("\r\n\r\n##############################################################################\r\n");
    report.Print("Unhandled exception 0x%08X (%s) caught at address 0x%08zX in the thread %d.\r\n", signal,
                 NameOf(signal), reinterpret_cast<std::uintptr_t>(stacks[0].frames[0]), gettid());
    report.Print(" -> Last error: 0x%08X\r\n", lastError);
    const int count = std::min(threadCount.load(), MaxThreads);
    for (int slot = 0; slot < count; ++slot) {
        if (!captured[slot])
            continue;
        report.Print(" -> Call stack (thread %d):\r\n", threads[slot].id);
        WriteCallStack(report, stacks[slot]);
    }
    report.Write(" -> Computer configuration:\r\n");
    report.Write({setup.computer.constData(), static_cast<std::size_t>(setup.computer.size())});
    if (setup.reporter.addSections)
        setup.reporter.addSections(report, std::span(threads).first(count));
    fsync(descriptor);
}

[[noreturn]] void Leave(int = 0)
{
    alarm(0);
    const Prepared& setup = *prepared;
    if (!setup.reporter.messageArguments.isEmpty()) {
        // The new program would inherit the signals that are blocked in here.
        sigset_t none;
        sigemptyset(&none);
        sigprocmask(SIG_SETMASK, &none, nullptr);
        execv("/proc/self/exe", setup.argumentPointers.data());
    }
    _exit(CrashExitCode);
}

void OnFatalSignal(int signal, siginfo_t*, void* context)
{
    const int lastError = errno;
    int nobody = 0;
    if (!reportingThread.compare_exchange_strong(nobody, gettid()))
        reportingThread == gettid() ? Leave() : StandStill();

    std::signal(SIGALRM, Leave);
    alarm(ReportSeconds);
    const Prepared& setup = *prepared;
    CaptureThisThread(context);
    HaltOtherThreads();
    WriteReport(setup, signal, lastError);
    alarm(SalvageSeconds);
    if (setup.reporter.salvage)
        setup.reporter.salvage(std::span(threads).first(std::min(threadCount.load(), MaxThreads)));
    Leave();
}

void Catch(int signal, void (*handler)(int, siginfo_t*, void*))
{
    struct sigaction action {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    sigaction(signal, &action, nullptr);
}

class SpareStack {
public:
    SpareStack()
    {
        const stack_t stack{.ss_sp = m_memory.get(), .ss_flags = 0, .ss_size = Size};
        sigaltstack(&stack, &m_previous);
    }
    ~SpareStack() { sigaltstack(&m_previous, nullptr); }

private:
    static constexpr std::size_t Size = 1 << 20; // never touched until a crash; demangling is greedy
    std::unique_ptr<char[]> m_memory = std::make_unique_for_overwrite<char[]>(Size);
    stack_t m_previous{};
};

} // namespace

void PrepareThreadForCrashReport()
{
    thread_local const SpareStack stack;
}

void InstallCrashReporter(const CrashReporter& reporter)
{
    static auto& kept = *new std::vector<std::unique_ptr<Prepared>>;
    Prepared& setup = *kept.emplace_back(std::make_unique<Prepared>());
    setup.reporter = reporter;
    setup.path = QFile::encodeName(MapPath(reporter.reportPath));
    setup.computer = DescribeComputer();
    for (const QString& argument : QStringList{ExecutablePath()} + reporter.messageArguments)
        setup.arguments += argument.toLocal8Bit();
    for (QByteArray& argument : setup.arguments)
        setup.argumentPointers.push_back(argument.data());
    setup.argumentPointers.push_back(nullptr);
    if (prepared.exchange(&setup))
        return;

    InitSymbols();
    PrepareThreadForCrashReport();
    Catch(HaltSignal(), OnHalt);
    for (const SignalName& fatal : FatalSignals)
        Catch(fatal.number, OnFatalSignal);
}

} // namespace platform
