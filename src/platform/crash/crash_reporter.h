#pragma once

#include "platform/crash/report_writer.h"

#include <QString>
#include <QStringList>

#include <span>

namespace platform {

struct CrashedThread {
    int id = 0;
    char name[16] = {};
    const void* context = nullptr; ///< the ucontext_t of what it was doing
};

/// What happens when the process crashes. The functions run on the failing thread while all others stand still.
struct CrashReporter {
    /// Appended to.
    QString reportPath;
    /// Adds sections behind the stacks and the computer's configuration. It must not allocate or take a lock.
    void (*addSections)(const ReportWriter& report, std::span<const CrashedThread> threads) = nullptr;
    /// Runs when the report is complete and may do anything: if it hangs or crashes, it is abandoned.
    void (*salvage)(std::span<const CrashedThread> threads) = nullptr;
    /// When not empty, the program starts anew in this process with these arguments, to tell the user. Otherwise the
    /// process ends with status 1.
    QStringList messageArguments;
};

/// Catches fatal signals and uncaught exceptions of all threads. A later call replaces the settings. Main thread only.
void InstallCrashReporter(const CrashReporter& reporter);

/// Gives the calling thread a spare stack, so that an overflow of its own is reported too.
void PrepareThreadForCrashReport();

} // namespace platform
