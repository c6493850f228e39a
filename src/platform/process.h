#pragma once

#include <QString>
#include <QStringList>

#include <cstdint>
#include <vector>

/// Facts about this process, its threads and the computer. Any thread.
namespace platform {

int ProcessId();
int ThreadId();
bool IsMainThread();
/// The name that debuggers, `top` and crash reports show for the calling thread; cut at 15 characters.
void SetThreadName(const char* name);

enum class ThreadPriority {
    Lowest,
    BelowNormal,
    Normal,
    AboveNormal,
    Highest,
    TimeCritical
};

/// For the calling thread; threads it starts later inherit it. Raising needs a privilege and is false without it.
bool SetThreadPriority(ThreadPriority priority);

/// Kernel and user time of all threads.
double ProcessCpuSeconds();
/// Bytes that can still be allocated without swapping.
std::uint64_t AvailableMemory();
std::uint64_t TotalMemory();
/// Bytes of this process that are in memory.
std::uint64_t ResidentMemory();

QString ExecutablePath();
QString UserName();
/// A service of the system gets no HOME, and would take the root folder for it. Before anything asks for a folder.
void SetMissingHome();
QString ComputerName();

struct NetworkAdapter {
    QString name;
    QByteArray hardwareAddress;
    QStringList ipAddresses; ///< IPv4, dotted
};

/// Without the loopback adapter.
std::vector<NetworkAdapter> ListNetworkAdapters();

/// Starts a program in a session of its own, without a shell, and does not wait for it. A bare name is looked for in
/// PATH; anything else is a mapped path.
bool StartDetached(const QString& program, const QStringList& arguments);

} // namespace platform
