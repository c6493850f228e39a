#include "platform/process.h"

#include "platform/crash/crash_reporter.h"

#include "platform/file.h"
#include "platform/path_mapper.h"
#include "platform/zeroed_memory.h"

#include <QFile>
#include <QProcess>
#include <QSysInfo>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <pwd.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace platform {
namespace {

/// A "Key: 123 kB" line of a file under /proc, in bytes; 0 when it is not there.
std::uint64_t ReadMemoryFigure(const char* path, const char* key)
{
    constexpr std::uint64_t BytesPerUnit = 1024;
    const QByteArray content = File(path, OpenMode::Read).ReadAll().value_or(QByteArray());
    const qsizetype position = content.indexOf(key);
    return position < 0 ? 0 : std::strtoull(content.constData() + position + qstrlen(key), nullptr, 10) * BytesPerUnit;
}

void AddAddress(NetworkAdapter& adapter, const sockaddr& address)
{
    if (address.sa_family == AF_PACKET) {
        const auto& link = reinterpret_cast<const sockaddr_ll&>(address);
        const auto size = std::min<qsizetype>(link.sll_halen, sizeof(link.sll_addr));
        adapter.hardwareAddress = QByteArray(reinterpret_cast<const char*>(link.sll_addr), size);
    } else if (address.sa_family == AF_INET) {
        char text[INET_ADDRSTRLEN] = {};
        inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in&>(address).sin_addr, text, sizeof(text));
        adapter.ipAddresses.append(QString::fromLatin1(text));
    }
}

/// Empty for an account that is not listed.
QByteArray OwnAccount(char* passwd::*field)
{
    std::array<char, 16384> buffer;
    passwd entry;
    passwd* found = nullptr;
    getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found);
    return found ? QByteArray(found->*field) : QByteArray();
}

} // namespace

int ProcessId()
{
    return getpid();
}

int ThreadId()
{
    return gettid();
}

bool IsMainThread()
{
    thread_local const bool isMain = ThreadId() == ProcessId();
    return isMain;
}

void SetThreadName(const char* name)
{
    prctl(PR_SET_NAME, name);
    PrepareThreadForCrashReport();
}

bool SetThreadPriority(ThreadPriority priority)
{
    // On a busy machine even the lowest nice value waits for another thread's time slice to end. The lowest real-time
    // level does not; threads and programs started from it are ordinary ones.
    if (const sched_param lowest{.sched_priority = 1};
        priority == ThreadPriority::TimeCritical && sched_setscheduler(0, SCHED_RR | SCHED_RESET_ON_FORK, &lowest) == 0)
        return true;
    constexpr std::array NiceValues = {10, 5, 0, -5, -10, -15};
    return setpriority(PRIO_PROCESS, static_cast<id_t>(ThreadId()), NiceValues.at(static_cast<int>(priority))) == 0;
}

double ProcessCpuSeconds()
{
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

std::uint64_t AvailableMemory()
{
    const auto free = static_cast<std::int64_t>(ReadMemoryFigure("/proc/meminfo", "MemAvailable:"));
    return std::max<std::int64_t>(free - UnfetchedBytes(), 0);
}

std::uint64_t TotalMemory()
{
    return ReadMemoryFigure("/proc/meminfo", "MemTotal:");
}

std::uint64_t ResidentMemory()
{
    return ReadMemoryFigure("/proc/self/status", "VmRSS:");
}

QString ExecutablePath()
{
    // Once an update has replaced the file, the system's answer ends with " (deleted)".
    static const QString path = QFile::symLinkTarget(QStringLiteral("/proc/self/exe"));
    return path;
}

QString UserName()
{
    return QString::fromLocal8Bit(OwnAccount(&passwd::pw_name));
}

void SetMissingHome()
{
    if (qEnvironmentVariableIsEmpty("HOME"))
        qputenv("HOME", OwnAccount(&passwd::pw_dir));
}

QString ComputerName()
{
    return QSysInfo::machineHostName();
}

std::vector<NetworkAdapter> ListNetworkAdapters()
{
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return {};
    std::vector<NetworkAdapter> adapters;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || (entry->ifa_flags & IFF_LOOPBACK))
            continue;
        // "eth0:1" is a further address of eth0.
        const QString name = QString::fromLocal8Bit(entry->ifa_name).section(':', 0, 0);
        const auto known = std::ranges::find(adapters, name, &NetworkAdapter::name);
        AddAddress(known != adapters.end() ? *known : adapters.emplace_back(NetworkAdapter{.name = name}),
                   *entry->ifa_addr);
    }
    freeifaddrs(first);
    return adapters;
}

bool StartDetached(const QString& program, const QStringList& arguments)
{
    const bool isBareName = !program.contains('/') && !program.contains('\\');
    return !program.isEmpty() && QProcess::startDetached(isBareName ? program : MapPath(program), arguments);
}

} // namespace platform
