#pragma once

#include "common/shared_text.h"
#include "engine/hooks/print_queue.h"

#include <deque>
#include <functional>
#include <mutex>

class ProjectUse;

/// Prints its jobs one by one, in their order and with a pause between them.
class PrintJobQueue : public PrintQueue {
public:
    explicit PrintJobQueue(double secondsBetweenJobs = 5) : m_secondsBetweenJobs(secondsBetweenJobs) {}

    bool QueueGraphicPrintJob(CProject& project, const TrendPrintJob& job) override;
    bool QueueStatisticsPrintJob(CProject& project, const StatisticPrintOptions& options, TimeRange range,
                                 const QString& dataFile) override;
    bool QueueAlarmListPrintJob(CProject& project, const ScheduledAlarmPrint& print) override;
    bool QueueLayoutPrintJob(CProject* project, const QString& jobText) override;
    bool QueueEventsPrintJob(CProject& project, TimeValue from, TimeValue to, const QString& jobText) override;
    bool QueueMessagesPrintJob(TimeValue from, TimeValue to, const QString& jobText) override;
    bool QueueTablePrintJob(CProject* project, const QString& taggedText, const QString& printer) override;
    bool QueueNumericPrintJob(CProject& project, const NumericPrintRequest& request) override;
    bool QueueRAPrintJob(CProject& project, const RAPrintJobInfo& job) override;
    bool QueueReportPrintJob(CProject& project, const ReportPrintJobInfo& job) override;
    void QueueRAReportJob(CProject& project, int report, TimeValue from, TimeValue to) override;
    bool QueueAuditTrailPrintJob(TimeValue from, TimeValue to, const QString& jobText) override;

    void SetPrintID(const QString& id) override { m_printId = id; }
    QString PrintID() override { return m_printId.Get(); }
    int QueuedJobCount() override;
    bool IsPrinting() override { return m_busy; }
    int JobCountOf(const CProject& project) override;
    void AfterJobsOf(const CProject& project, const std::function<void()>& work) override;

    void DispatchPrintQueue() override;
    bool PrintNumericTable(CProject& project, const NumericPrintRequest& request) override;
    void OpenPrintGraph(const TrendPrintJob& job) override;

private:
    using Printer = std::function<void(const QString& printId)>;

    struct JobOptions {
        bool needsPrinter = true;
        bool closesProject = false;
    };

    struct AutoPrintInfo {
        std::shared_ptr<CProject> project;
        std::shared_ptr<ProjectUse> use; ///< keeps it open
        Printer print;
        QString printId;
        JobOptions options = {};
        double queuedAt = 0;
        std::vector<std::function<void()>> followUps = {};
    };

    /// The saves that the first job waits for, and since when.
    struct SaveWait {
        std::uint64_t mark;
        double since; ///< in precise seconds, as are all times here
    };

    bool QueuePrintJob(CProject* project, Printer print, JobOptions options);
    bool QueuePrintJob(CProject* project, Printer print)
    {
        return QueuePrintJob(project, std::move(print), JobOptions());
    }
    std::optional<AutoPrintInfo> FirstJob();
    void FinishFirstJob();
    bool WaitsForSaves(const CProject& project, double now);
    void LookForPrinters(double now);
    bool AwaitsPrinters(double queuedAt, double now);

    const double m_secondsBetweenJobs;
    std::mutex m_lock;
    std::deque<AutoPrintInfo> m_jobs;
    SharedText m_printId;

    // GUI thread.
    bool m_busy = false;
    std::optional<double> m_lastFinish;
    std::optional<double> m_lastLook;
    std::optional<double> m_lostSince;
    std::optional<SaveWait> m_saveWait;
};

/// Connects the queue and the contents of output frames for as long as the result lives.
std::shared_ptr<void> RegisterPrintQueue();
