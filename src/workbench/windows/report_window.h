#pragma once

#include "engine/hooks/report_print_settings.h"
#include "toolkit/lists/x_list_view.h"

/// A finished report, which can be exported and printed. It is never refreshed. GUI thread only.
class ReportView : public XListView {
public:
    enum Command : CommandId {
        ExportReport = 33492,
        PrintReport = 33493,
    };

    explicit ReportView(const ReportPrintSettings& report);

protected:
    void OnUpdate(Flags<ProjectViewHint> /*hints*/) override {}

private:
    void FillRows(const ReportPrintSettings& report);
    void ShowBars(const QStringList& barCells);
};

/// In the middle of the main window, and behind `insertAfter` if there is one. Null without a main window.
MDIFrame* OpenReportWindow(const ReportPrintSettings& report, QWidget* insertAfter = nullptr);
