#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <memory>

struct BatchPrintRequest;
class CProject;

/// The automatic printouts. Every call only queues a job, with the project's automatic-print settings as they are
/// then. Unconnected, nothing is printed. Any thread.
class PrintQueue {
public:
    virtual ~PrintQueue() = default;

    // For an automatic file that was completed, or with an empty name for the project's data as a whole.
    virtual void QueueGraphicPrintJob(CProject&, const QString& /*dataFile*/) {}
    virtual void QueueStatisticsPrintJob(CProject&, const QString& /*dataFile*/) {}
    virtual void QueueAlarmListPrintJob(CProject&, TimeValue /*from*/, TimeValue /*to*/) {}

    // For an entry whose schedule is due, by its index in the project's settings.
    virtual void QueueScheduledStatistics(CProject&, int /*entry*/, TimeValue /*from*/, TimeValue /*to*/) {}
    virtual void QueueScheduledAlarmList(CProject&, int /*entry*/) {}
    virtual void QueueRAReportJob(CProject&, int /*report*/, TimeValue /*from*/, TimeValue /*to*/) {}

    /// The message window, for a program-wide scheduler.
    virtual void QueueMessagesPrintJob(TimeValue /*from*/, TimeValue /*to*/, const QString& /*layoutFile*/) {}

    /// The program does not end while jobs wait.
    virtual int QueuedJobCount() { return 0; }

    // For the main tick.
    virtual void ServiceAutoPrintQueue() {}

    // For the printouts that batch files ask for.
    virtual void OpenPrintGraph(std::shared_ptr<BatchPrintRequest>) {}
    virtual void QueueBatchGraphic(CProject&, std::shared_ptr<BatchPrintRequest>) {}
    virtual void QueueBatchNumeric(CProject&, std::shared_ptr<BatchPrintRequest>, const QString& /*title*/) {}
};
