#include "toolkit/printing/print_grid_sheet.h"

#include "common/busy.h"
#include "engine/devices/texts.h"
#include "engine/project/model/project.h"
#include "platform/stop_signal.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/printing/print_document.h"

#include <QElapsedTimer>

#include <algorithm>

namespace {

constexpr int LongestCaption = 199;
constexpr int PixelsPerCharacter = 8;
/// What an upright A4 page holds.
constexpr int UprightCharacters = 110;
constexpr int SliceMilliseconds = 20;

/// What a check box without a text says.
QString PrintedCell(const XListCtrl& list, int row, int column)
{
    const QString shown = list.GetCellText(row, column);
    if (!shown.isEmpty() || list.GetCellCheck(row, column) == ListCellInfo::NoCheckBox)
        return shown;
    return LoadResourceText(list.IsCellChecked(row, column) ? text::On : text::Off);
}

} // namespace

WorkPause PauseForWindows(const CProject* project)
{
    QElapsedTimer sincePause;
    sincePause.start();
    return [project, sincePause]() mutable {
        if (sincePause.hasExpired(SliceMilliseconds)) {
            PumpOneMessage();
            sincePause.start();
        }
        return !(project && project->document.closing) && !platform::IsStopRequested();
    };
}

bool PrintGridSheet(CProject* project, const GridPrintSheet& sheet, const QString& printId, const PageLayout* layout)
{
    const QString name =
        sheet.documentName.isEmpty() ? StampedDocumentName("ZELK Print Spread Sheet") : sheet.documentName;
    DocumentSetup setup{.name = name, .layout = layout, .printer = sheet.printerName};
    if (std::ranges::any_of(sheet.tables,
                            [](const GridInfo& table) { return table.NeededWidth() > UprightCharacters; }))
        setup.plainOrientation = PrinterOrientation::Landscape;
    GridSheetContent content(sheet.tables);
    return PrintDocument(setup, content, {project, printId, sheet.range, sheet.channels});
}

void AddListControlToPrintJob(const XListCtrl& list, GridPrintSheet& sheet, const QString& title)
{
    GridInfo table{title};
    for (int column = 0; column < list.GetColumnCount(); ++column) {
        const int pixels = list.columnWidth(column);
        if (pixels == 0)
            continue;
        GridColumnInfo printed{list.GetColumnHeading(column).left(LongestCaption), pixels / PixelsPerCharacter + 1};
        for (int row = 0; row < list.GetItemCount(); ++row)
            printed.cells.append(PrintedCell(list, row, column));
        table.columns.push_back(std::move(printed));
    }
    sheet.tables.push_back(std::move(table));
}
