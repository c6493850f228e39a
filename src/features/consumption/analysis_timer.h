#pragma once

#include "features/consumption/periods.h"

#include <QStringList>

class CProject;

/// A window that shows an analysis. The timer knows it for as long as it lives. GUI thread.
class AnalysisDisplay {
public:
    AnalysisDisplay();
    virtual ~AnalysisDisplay();
    AnalysisDisplay(const AnalysisDisplay&) = delete;
    AnalysisDisplay& operator=(const AnalysisDisplay&) = delete;

    virtual bool Shows(const ResourceAnalysisInfo& analysis) = 0;
    virtual bool UpdatesAutomatically() const = 0;
    virtual void ShowComputed(const RAPeriod& period, const QStringList& keys) = 0;
};

/// Keeps the analyses that somebody looks at up to date, one at a time over all projects. GUI thread.
class AnalysisTimer {
public:
    void Run(CProject& project);

private:
    void Compute(CProject& project, ResourceAnalysisInfo analysis, bool forced);

    bool m_busy = false;
    TimeValue m_lastRun = 0;
};
