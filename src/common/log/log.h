#pragma once

#include "common/flags.h"

#include <QByteArrayView>
#include <QString>

#include <vector>

// The program log (errors and notable events, always written) and the trace (diagnostics, buffered, one file a day).
// Any thread. Both are code-page files with CR LF.

/// Appends "!date time: text" to the program log.
void WriteLogLine(const QString& text);

enum class TraceFlag : unsigned {
    Always = 0x1,       ///< also while the trace level is 0
    WriteThrough = 0x2, ///< to the file at once
};

/// Traces "module: text" when tracing is on and no categories are selected.
void WriteTrace(const QString& text, const QString& module = {}, Flags<TraceFlag> flags = {});
/// Traces "module: text" when the category is on. Ask IsTraceCategoryOn first where building the text costs time.
void TraceCategory(int category, const QString& text, const QString& module = {});
/// A negative category is on only when it is selected.
bool IsTraceCategoryOn(int category);
/// Traces whatever the level and the categories say.
void WriteTraceText(const QString& text);
/// Writes any bytes to the trace file at once, as one line, whatever the level and the categories say.
void WriteTraceFile(QByteArrayView bytes);

inline constexpr int TraceLevelOff = 0;
inline constexpr int TraceLevelBuffered = 1; ///< as is every other value
inline constexpr int TraceLevelWriteThrough = 2;

int TraceLevel();
void SetTraceLevel(int level);
/// While any are selected, only their traces are written.
std::vector<int> TraceCategories();
void SetTraceCategories(std::vector<int> categories);

/// Unless forced, writes only after 10 s or beyond 50,000 waiting characters. The main timer calls it.
void FlushTraceBuffer(bool force);

// Start-up calls these in this order.

/// Stands between the time stamp and the text of every trace line.
void SetTracePrefix(const QString& prefix);
void SetLogFiles(const QString& folder, const QString& fileNamePrefix);
/// Falls back to files in the temporary folder until the log folder can be written.
void CheckLogFiles();
/// While on, buffered lines are copied; switching off writes the copy to the start-up trace file.
void SetTraceMirror(bool on);
/// Deletes the log files that were not written for 60 days.
void DeleteOldTraceFiles();

/// Without the date, which the daily files carry before the extension.
QString TraceFilePath();
QString StartupTraceFilePath();
QString LogFilePath();
/// Where a failed operation may leave its details.
QString ReportFilePath();
