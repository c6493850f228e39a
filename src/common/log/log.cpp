#include "common/log/log.h"

#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/journal.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "common/time/waits.h"
#include "platform/file.h"
#include "platform/file_system.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <utility>

using platform::File;
using platform::OpenMode;

namespace {

constexpr qsizetype BufferReserve = 1'000'000;
/// Reached only when the trace file cannot be written for a long time; then the older half is dropped.
constexpr qsizetype BufferLimit = 16 * BufferReserve;
constexpr qsizetype FlushSize = 50'000;
constexpr double FlushSeconds = 10;
constexpr qsizetype MirrorLimit = 50'000;
constexpr int KeepSeconds = 60 * SecondsPerDay;
constexpr char LineEnd[] = "\r\n";

/// Macros are already replaced in these.
struct LogPaths {
    QString trace;
    QString startupTrace;
    QString log;
    QString report;

    bool operator==(const LogPaths&) const = default;
};

struct LogState {
    LogState() { buffer.reserve(BufferReserve); }

    std::atomic<int> level = TraceLevelOff;

    /// Never held during file access, so that a slow disk does not stop a thread that only buffers a line.
    std::mutex mutex;
    std::vector<int> categories;
    LogPaths paths;
    LogPaths wanted; ///< in the log folder, also while that cannot be written
    QByteArray prefix;
    QByteArray buffer;
    QByteArray mirror;
    bool mirrorOn = false;
    TimeValue lastFlushTime = 0;

    /// Keeps the lines of the trace file in order. Taken before `mutex`.
    std::mutex fileMutex;
    QString lastTraceFileName;
};

/// Never destroyed: threads and destructors may still log while the process ends.
LogState& State()
{
    static LogState& state = *new LogState;
    return state;
}

LogPaths Paths()
{
    const std::scoped_lock lock(State().mutex);
    return State().paths;
}

void SetPaths(const LogPaths& paths)
{
    const std::scoped_lock lock(State().mutex);
    State().paths = paths;
}

QByteArray MakeTraceLine(TimeValue now, QByteArrayView text)
{
    QByteArray line = ToCodePage(FormatDateTime(now, TimeLayout::Milliseconds)) + ':';
    const std::scoped_lock lock(State().mutex);
    return line.append(State().prefix).append(text).append(LineEnd);
}

QString WithModule(const QString& text, const QString& module)
{
    return module.isEmpty() ? text : module + ": " + text;
}

void BufferLine(const QByteArray& line)
{
    LogState& state = State();
    const std::scoped_lock lock(state.mutex);
    if (state.buffer.size() > BufferLimit)
        state.buffer.remove(0, state.buffer.indexOf('\n', BufferLimit / 2) + 1);
    state.buffer += line;
    if (state.mirrorOn && state.mirror.size() <= MirrorLimit)
        state.mirror += line;
}

QByteArray TakeBufferedLines()
{
    QByteArray lines;
    const std::scoped_lock lock(State().mutex);
    lines.append(QByteArrayView(State().buffer));
    State().buffer.resize(0);
    return lines;
}

void PutBackBufferedLines(const QByteArray& lines)
{
    const std::scoped_lock lock(State().mutex);
    State().buffer.prepend(lines);
}

QString DailyTraceFileName(const QString& path, TimeValue now)
{
    QString name = path;
    return name.insert(RemoveFileExtension(path).size(), ExpandTimePlaceholders(now, "$Y$M$D"));
}

bool IsFlushDue(bool force, TimeValue now)
{
    LogState& state = State();
    const std::scoped_lock lock(state.mutex);
    // The distance counts in both directions, or a clock that was set back would hold the lines for hours.
    const bool due = force || state.buffer.size() > FlushSize || std::abs(now - state.lastFlushTime) > FlushSeconds;
    if (state.buffer.isEmpty() || !due)
        return false;
    state.lastFlushTime = now;
    return true;
}

bool CanAppendTo(const QString& path)
{
    return File(path, OpenMode::Append).IsOpen();
}

/// A drive that was missing at the start may be there by now.
void ReturnToLogFolder()
{
    std::unique_lock lock(State().mutex);
    const LogPaths wanted = State().wanted;
    const bool isAway = State().paths != wanted;
    lock.unlock();
    if (isAway && CanAppendTo(wanted.trace) && CanAppendTo(wanted.log))
        SetPaths(wanted);
}

} // namespace

void WriteLogLine(const QString& text)
{
    if (text.isEmpty())
        return;
    WriteJournal(text);
    if (File file(LogFilePath(), OpenMode::Append); file)
        file.Write(FormatBytes("!%s: %s\r\n", FormatDateTime(GetLocalTimeSeconds()), text));
}

void WriteTrace(const QString& text, const QString& module, Flags<TraceFlag> flags)
{
    if ((TraceLevel() == TraceLevelOff && !flags.Has(TraceFlag::Always)) || !TraceCategories().empty())
        return;
    if (flags.Has(TraceFlag::WriteThrough))
        WriteTraceFile(ToCodePage(WithModule(text, module)));
    else
        WriteTraceText(WithModule(text, module));
}

void TraceCategory(int category, const QString& text, const QString& module)
{
    if (IsTraceCategoryOn(category))
        WriteTraceText(WithModule(text, module));
}

bool IsTraceCategoryOn(int category)
{
    if (TraceLevel() == TraceLevelOff)
        return false;
    const std::scoped_lock lock(State().mutex);
    const std::vector<int>& selected = State().categories;
    return selected.empty() ? category >= 0 : std::ranges::find(selected, category) != selected.end();
}

void WriteTraceText(const QString& text)
{
    if (TraceLevel() == TraceLevelWriteThrough)
        WriteTraceFile(ToCodePage(text));
    else
        BufferLine(MakeTraceLine(GetLocalTimeSeconds(), ToCodePage(text)));
}

void WriteTraceFile(QByteArrayView bytes)
{
    const std::scoped_lock lock(State().fileMutex);
    ReturnToLogFolder();
    const QString path = TraceFilePath();
    if (path.isEmpty())
        return;
    const TimeValue now = GetLocalTimeSeconds();
    const QString name = DailyTraceFileName(path, now);
    if (std::exchange(State().lastTraceFileName, name) != name)
        DeleteOldTraceFiles();

    File file(name, OpenMode::Append);
    if (!file)
        return;
    const QByteArray waiting = TakeBufferedLines();
    const std::int64_t sizeBefore = file.Size();
    if (!file.Write(waiting + MakeTraceLine(now, bytes)))
        PutBackBufferedLines(waiting.mid(std::max<std::int64_t>(file.Size() - sizeBefore, 0)));
}

int TraceLevel()
{
    return State().level;
}

void SetTraceLevel(int level)
{
    State().level = level;
}

std::vector<int> TraceCategories()
{
    const std::scoped_lock lock(State().mutex);
    return State().categories;
}

void SetTraceCategories(std::vector<int> categories)
{
    const std::scoped_lock lock(State().mutex);
    State().categories = std::move(categories);
}

void FlushTraceBuffer(bool force)
{
    // The line without text marks the moment of the flush.
    if (IsFlushDue(force, GetLocalTimeSeconds()))
        WriteTraceFile({});
}

void SetTracePrefix(const QString& prefix)
{
    const std::scoped_lock lock(State().mutex);
    State().prefix = ToCodePage(prefix);
}

void SetLogFiles(const QString& folder, const QString& fileNamePrefix)
{
    const QString base = JoinPath(ApplyPathSubstitutions(folder), fileNamePrefix);
    const std::scoped_lock lock(State().mutex);
    State().wanted = State().paths = {.trace = base + "log.txt",
                                      .startupTrace = base + "logstartup.txt",
                                      .log = base + "log2.txt",
                                      .report = base + "report.txt"};
}

void CheckLogFiles()
{
    const QString tempFolder = ApplyPathSubstitutions(GetTempDirectory());
    LogPaths paths = Paths();
    if (!CanAppendTo(paths.trace)) {
        paths.trace = tempFolder + "prgerror.txt";
        platform::MoveFile(paths.trace, ReplaceFileExtension(paths.trace, ".bak"));
        CanAppendTo(paths.trace);
    }
    if (!CanAppendTo(paths.log)) {
        paths.log = tempFolder + "prgcrash.txt";
        CanAppendTo(paths.log);
    }
    SetPaths(paths);
}

void SetTraceMirror(bool on)
{
    std::unique_lock lock(State().mutex);
    if (!std::exchange(State().mirrorOn, on) || on)
        return;
    const QByteArray lines = std::exchange(State().mirror, {});
    lock.unlock();
    File(StartupTraceFilePath(), OpenMode::Write).Write(lines);
}

void DeleteOldTraceFiles()
{
    constexpr QStringView Stem = u"LOG";
    const QString path = TraceFilePath();
    const QString name = GetFileNameOfPath(path);
    const qsizetype stem = name.lastIndexOf(Stem, -1, Qt::CaseInsensitive);
    if (stem < 0)
        return;
    const QString folder = GetFileDirectory(path);
    const auto files = platform::ListFolder(folder, name.left(stem + Stem.size()) + "*.txt");
    if (!files)
        return;
    const TimeValue limit = GetClockForDeletion() - KeepSeconds;
    for (const platform::FileStatus& file : *files) {
        if (UtcMillisecondsToTimeValue(file.modifiedUtcMilliseconds) < limit)
            platform::DeleteFile(folder + file.name);
    }
}

QString TraceFilePath()
{
    return Paths().trace;
}

QString StartupTraceFilePath()
{
    return Paths().startupTrace;
}

QString LogFilePath()
{
    return Paths().log;
}

QString ReportFilePath()
{
    return Paths().report;
}
