#include "workbench/windows/report_window.h"

#include "common/connector.h"
#include "common/system/manual.h"
#include "engine/project/model/settings/display_settings.h"
#include "engine/settings/users/user_access.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"

#include <QApplication>

#include <algorithm>
#include <optional>

namespace {

constexpr Color RowBackground = 0xFAFAFA;
constexpr int CharacterWidth = 6;
constexpr int ColumnMargin = 10;

struct BarCell {
    int row;
    int column;
    float percent;
    Color color;
};

std::optional<BarCell> ParseBarCell(const QString& text)
{
    const QStringList fields = text.split(u';');
    bool ok[4] = {};
    const BarCell bar{fields.value(0).toInt(&ok[0]), fields.value(1).toInt(&ok[1]), fields.value(2).toFloat(&ok[2]),
                      fields.value(3).toUInt(&ok[3], 16)};
    return std::ranges::all_of(ok, std::identity()) ? std::optional(bar) : std::nullopt;
}

} // namespace

ReportView::ReportView(const ReportPrintSettings& report) : XListView(WindowKind::Report)
{
    SetProject(report.project);
    viewScale = List().columnScale = report.scale;
    List().stripedRows = true;
    List().backgroundColor = RowBackground;
    FillRows(report);
    ShowBars(report.barCells);

    DefineViewCommand(ExportReport, "Export", LoadIcon(Icon::Export));
    DefineViewCommand(PrintReport, "Print", LoadIcon(Icon::Print));
    const auto hasRows = [this] { return List().GetItemCount() > 0; };
    Commands().Handle(
        ExportReport, [this, columns = report.decimalColumns] { ExportListCtrlCsv(*this, columns); },
        [this, hasRows] { return hasRows() && CheckUserRight(Right::ExportPrint, Project().get()); });
    Commands().Handle(
        PrintReport,
        [this, slot = report.layoutSlot] {
            if (ChooseLayout(slot, true))
                OnFilePrint();
        },
        hasRows);
    // The manual has no topic for reports, but F1 does something in every dialog.
    Commands().Handle(Cmd::Help, [] { QApplication::activeModalWidget() ? OpenManualAtTopic(0) : void(); });
}

void ReportView::FillRows(const ReportPrintSettings& report)
{
    const int columns = std::max(static_cast<int>(report.headers.size()), 1);
    std::vector<int> widths;
    for (int column = 0; column < columns; ++column) {
        const QString header = report.headers.value(column);
        List().InsertColumn(column, header);
        widths.push_back(report.columnWidths.value(column, static_cast<int>(header.size())));
    }
    for (const QString& row : report.rows) {
        const QStringList cells = row.split(u'\t').mid(0, columns);
        List().AddRow(cells);
        for (int column = 0; column < cells.size(); ++column)
            widths[column] = std::max(widths[column], static_cast<int>(cells[column].size()));
    }
    for (int column = 0; column < columns; ++column)
        List().SetColumnWidthScaled(column, widths[column] * CharacterWidth + ColumnMargin);
}

void ReportView::ShowBars(const QStringList& barCells)
{
    std::set<std::pair<int, int>> taken;
    for (const QString& text : barCells) {
        const std::optional<BarCell> bar = ParseBarCell(text);
        if (!bar || bar->column == 0 || !taken.emplace(bar->row, bar->column).second)
            continue;
        List().SetCellText(bar->row, bar->column, {});
        List().SetCellProgress(bar->row, bar->column, bar->color, false);
        List().SetCellProgressValue(bar->row, bar->column, bar->percent);
    }
}

MDIFrame* OpenReportWindow(const ReportPrintSettings& report, QWidget* insertAfter)
{
    if (!TheMDIClient())
        return nullptr;
    Connected<DockingBars>().HideForView();
    const QSize area = TheMDIClient()->viewport()->size() - QSize(1, 1); // The window's grid may add a pixel.
    const QSize size = report.size.boundedTo(area);
    const QSize margin = (area - size) / 2;
    MDIFrame* frame = TheMDIClient()->AddFrame(
        FrameWithToolBar(std::make_unique<XMDIFrame>(), report.title, std::make_unique<ReportView>(report),
                         {{ReportView::ExportReport}, {ReportView::PrintReport}}),
        QRect(QPoint(margin.width(), margin.height()), size));
    if (insertAfter)
        frame->stackUnder(insertAfter);
    return frame;
}
