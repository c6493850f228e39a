#include "common/system/thread_rules.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/system/program_state.h"

#include <QSet>

#include <atomic>
#include <mutex>

namespace {

std::atomic<int> measurementThreads = 0;
thread_local bool isMeasurementThread = false;

bool IsFirstTime(const QString& line)
{
    static std::mutex mutex;
    static QSet<QString> written;
    const std::scoped_lock lock(mutex);
    const bool first = !written.contains(line);
    written.insert(line);
    return first;
}

void ReportBreach(const char* thread, const std::source_location& where)
{
    const QString line = Format("Not on the %s thread: %s", thread, where.function_name());
    if (qEnvironmentVariableIsSet(FatalThreadRulesVariable))
        qFatal("%s", qPrintable(line));
    if (IsFirstTime(line))
        WriteLogLine(line);
}

} // namespace

void AssertGuiThread(std::source_location where)
{
    if (!IsUserInterfaceThread())
        ReportBreach("GUI", where);
}

void AssertMeasurementThread(std::source_location where)
{
    if (!isMeasurementThread && measurementThreads > 0)
        ReportBreach("measurement", where);
}

bool IsMeasurementThread()
{
    return isMeasurementThread;
}

MeasurementThreadMark::MeasurementThreadMark()
{
    isMeasurementThread = true;
    ++measurementThreads;
}

MeasurementThreadMark::~MeasurementThreadMark()
{
    --measurementThreads;
    isMeasurementThread = false;
}
