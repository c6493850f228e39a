#pragma once

#include "platform/crash/report_writer.h"

#include <array>

namespace platform {

/// The code addresses of one thread, innermost first.
struct CallStack {
    std::array<void*, 96> frames{};
    int count = 0;
};

/// Loads what a signal handler could not load safely. Once, at start-up.
void InitSymbols();

/// Inside a signal handler: the stack of the code that the signal interrupted, without the handler's own frames.
void CaptureInterruptedStack(CallStack& stack);

/// One line for each frame: source file and line, or the module; the function; the distance from its start.
void WriteCallStack(const ReportWriter& report, const CallStack& stack);

} // namespace platform
