#include "toolkit/printing/print_grid_sheet.h"

#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/printing/print_document.h"

namespace {

constexpr int LongestCaption = 199;
constexpr int PixelsPerCharacter = 8;

} // namespace

bool PrintGridSheet(CProject* project, const GridPrintSheet& sheet, const QString& printId, const PageLayout* layout)
{
    const QString name =
        sheet.documentName.isEmpty() ? StampedDocumentName("ZELK Print Spread Sheet") : sheet.documentName;
    GridSheetContent content(sheet.tables);
    return PrintDocument({.name = name, .layout = layout, .printer = sheet.printerName}, content,
                         {project, printId, sheet.range, sheet.channels});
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
            printed.cells.append(list.GetCellText(row, column));
        table.columns.push_back(std::move(printed));
    }
    sheet.tables.push_back(std::move(table));
}
