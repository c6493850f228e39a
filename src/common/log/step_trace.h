#pragma once

#include <QString>

#include <atomic>
#include <source_location>
#include <string_view>

// The flight recorder: the last steps of all threads, kept in a small ring in memory for the crash report.
// Any thread; no lock and no file access.

/// Records a step such as "DA:Start2" with its place in the source and the time. Does not allocate.
void TraceStep(const char* step, std::source_location where = std::source_location::current());
void TraceStep(const QString& step, std::source_location where = std::source_location::current());

/// The number of the step that a long operation is in; failure handlers and the crash report name it.
std::atomic<int>& StepMarker();

/// Hands the recorded lines, each ending with CR LF, to `write`, oldest first, and empties the ring.
/// Does not allocate, so a signal handler may call it.
void FlushStepRing(void (*write)(std::string_view line, void* context), void* context);
