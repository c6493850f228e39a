#pragma once

#include "engine/hooks/print_requests.h"

#include <functional>
#include <memory>

class CProject;
struct ScheduledAlarmPrint;
struct StatisticPrintOptions;

/// The printouts that no window makes. Every builder only queues a job, and tells whether it did: without a printer it
/// does not. A `jobText` has the layout file on its first line and the printer on its second. Unconnected, nothing is
/// printed. Any thread.
class PrintQueue {
public:
    virtual ~PrintQueue() = default;

    virtual bool QueueGraphicPrintJob(CProject&, const TrendPrintJob&) { return false; }
    /// A time of 0 is that end of the data. `dataFile` names an automatic file, or is empty.
    virtual bool QueueStatisticsPrintJob(CProject&, const StatisticPrintOptions&, TimeRange,
                                         const QString& /*dataFile*/)
    {
        return false;
    }
    virtual bool QueueAlarmListPrintJob(CProject&, const ScheduledAlarmPrint&) { return false; }
    /// The static items of the layout's first page. The project may be null.
    virtual bool QueueLayoutPrintJob(CProject*, const QString& /*jobText*/) { return false; }
    virtual bool QueueEventsPrintJob(CProject&, TimeValue /*from*/, TimeValue /*to*/, const QString& /*jobText*/)
    {
        return false;
    }
    virtual bool QueueMessagesPrintJob(TimeValue /*from*/, TimeValue /*to*/, const QString& /*jobText*/)
    {
        return false;
    }
    /// A table in a text with the tags "@LAYOUT:", "@LINE:", "@TITLE:", "@HEADER:" and "@DATA:".
    virtual bool QueueTablePrintJob(CProject*, const QString& /*taggedText*/, const QString& /*printer*/)
    {
        return false;
    }
    virtual bool QueueNumericPrintJob(CProject&, const NumericPrintRequest&) { return false; }
    virtual bool QueueRAPrintJob(CProject&, const RAPrintJobInfo&) { return false; }
    /// One that writes a file needs no printer.
    virtual bool QueueReportPrintJob(CProject&, const ReportPrintJobInfo&) { return false; }
    /// The same for one of the project's automatic reports, by its index. GUI thread.
    virtual void QueueRAReportJob(CProject&, int /*report*/, TimeValue /*from*/, TimeValue /*to*/) {}
    virtual bool QueueAuditTrailPrintJob(TimeValue /*from*/, TimeValue /*to*/, const QString& /*jobText*/)
    {
        return false;
    }

    /// The text that the jobs queued from now on, and the windows, hand to their layouts.
    virtual void SetPrintID(const QString&) {}
    virtual QString PrintID() { return {}; }
    /// The one being printed among them. The program does not end while jobs wait.
    virtual int QueuedJobCount() { return 0; }
    /// Each of them holds a `ProjectUse`.
    virtual int JobCountOf(const CProject&) { return 0; }

    // GUI thread.
    /// Whether a job lies on the caller's stack: it keeps the windows alive, but cannot end before the caller returns.
    virtual bool IsPrinting() { return false; }
    /// Runs `work` once the jobs that the project has queued so far are printed, and at once when there are none. Jobs
    /// that are left when the program ends take their work with them.
    virtual void AfterJobsOf(const CProject&, const std::function<void()>& work) { work(); }
    /// For the main tick: prints the next job when it is due.
    virtual void DispatchPrintQueue() {}
    /// Prints at once, past the queue. False when nothing was printed.
    virtual bool PrintNumericTable(CProject&, const NumericPrintRequest&) { return false; }
    /// Opens a trend window of the active project that prints itself and closes.
    virtual void OpenPrintGraph(const TrendPrintJob&) {}
};
