#pragma once

#include "common/time/time_value.h"

#include <QRect>
#include <QStringList>

#include <memory>

class CProject;
class QPainter;

/// A resource analysis as a picture on a process screen.
class RAReportRenderer {
public:
    virtual ~RAReportRenderer() = default;

    /// Takes the newest results. True when the picture has changed. Called on every tick while it is shown.
    virtual bool Refresh() = 0;
    /// Computes nothing.
    virtual void Draw(QPainter& painter, const QRect& rect, bool printing) = 0;
};

/// The resource analyses as the process screens see them: `Connected<ScreenReports>()`. Unconnected, a project has
/// none. GUI thread only.
class ScreenReports {
public:
    virtual ~ScreenReports() = default;

    virtual QStringList AnalysisNames(const CProject&) { return {}; }
    /// Null for an unknown name. The analysis is kept up to date for as long as the renderer lives.
    virtual std::unique_ptr<RAReportRenderer> MakeRenderer(CProject&, const QString& /*name*/) { return nullptr; }
    virtual void OpenResourceAnalysisWindow(CProject&, const QString& /*name*/, TimeValue) {}
};
