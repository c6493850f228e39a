#include "common/log/guarded.h"

#include "common/format.h"
#include "common/log/exception_text.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"

void LogCaughtException(const char* operation) noexcept
{
    const char* reason = CaughtExceptionText();
    try {
        TraceStep(operation);
        WriteLogLine(operation);
        WriteTraceText(Format("%s: %s (step %d)", operation, reason, StepMarker().load()));
    } catch (...) {
        // Out of memory: the failure still reaches the caller through its result.
    }
}
