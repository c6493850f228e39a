#include "gallery/exhibit_list.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "toolkit/lists/dialogs/info_table_dialog.h"
#include "toolkit/lists/dialogs/list_view_selection.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/printing/list_printer.h"

#include <QLabel>
#include <QPainter>

namespace {

std::unique_ptr<XListCtrl> CellKinds()
{
    auto list = std::make_unique<XListCtrl>();
    list->gridLines = list->stripedRows = list->highlightSelection = list->focusFrame = true;
    list->AddColumn("Channel", 110);
    list->AddColumn("On", 50, Qt::AlignHCenter);
    list->AddColumn("Name", 150);
    list->AddColumn("Range", 130);
    list->AddColumn("Value", 80);
    list->AddColumn("Formula", 110);
    list->AddColumn("Download", 130);
    list->SetHeaderBitmap(2, HeaderBitmap::SortAscending);
    const int lamp = list->AddBitmap(LoadIcon(Icon::LampGreen));
    for (int row = 0; row < 6; ++row) {
        list->AddRow(
            {QString::number(row + 1), {}, "R&D furnace", {}, RightAlignMark + QString::number(row * 31.25), "C1*2"});
        list->SetCellCheck(row, 0, row % 2);
        list->SetCellCheck(row, 1, 1);
        list->SetCellBitmap(row, 2, lamp);
        list->SetCellEditable(row, 2);
        list->SetCellCombo(row, 3, true, {"20 mV", "2 V", "Type K", "Pt100"}, 10, row % 4);
        list->SetCellButton(row, 5, row == 2 ? ButtonZone::WholeCell : ButtonZone::RightEnd);
        list->SetCellProgress(row, 6, Rgb(0, 90, 200));
        list->SetCellProgressValue(row, 6, static_cast<float>(row * 20));
    }
    list->SetCellButton(0, 3, ButtonZone::RightEnd);
    list->SetCellState(1, 2, 1);
    list->SetCellTextColors(1, 4, {}, Rgb(255, 255, 255), Rgb(220, 40, 40));
    list->SelectRow(3);
    list->EnableRow(5, false);
    list->resize(800, 200);
    return list;
}

std::unique_ptr<QWidget> PrintedPage()
{
    const std::unique_ptr<XListCtrl> list = CellKinds();
    list->clearSelection();
    QImage page(900, 300, QImage::Format_RGB32);
    page.fill(Qt::white);
    QPainter painter(&page);
    ListPrintOptions options;
    options.lineBreakColumns = {5};
    ListPrinter printer(*list, "Channels of the furnace", options);
    const OutputArea area{page.rect(), painter.font()};
    if (printer.Paginate(painter, area, area) > 0)
        printer.PrintPage(painter, area, 0);

    auto label = std::make_unique<QLabel>();
    label->setPixmap(QPixmap::fromImage(page));
    label->setFixedSize(page.size());
    return label;
}

std::unique_ptr<QWidget> InfoTable()
{
    const QStringList lines{"Setting\nController\nProject", "Cycle\n100 ms\n100 ms",
                            "Modules\n" + DialogInfoTable::ColoredCell("4", 0xC0C0FF) + "\n5"};
    return std::make_unique<DialogInfoTable>(UiText(), lines, std::vector{140, 120, 120}, "Send");
}

std::unique_ptr<QWidget> SettingTableDialog()
{
    static SettingTable table{.first = {{"Door open", "Maintenance", "Sensor replaced"}, "Comment"},
                              .second = {{{"Operator", "Service", "Service"}, "Group", {"Operator", "Service"}}},
                              .comboEntries = {"Sort by name", "Keep the order"}};
    return std::make_unique<DialogSettingTable>(table);
}

std::unique_ptr<QWidget> CheckBoxSelect()
{
    auto dialog = std::make_unique<XCheckBoxSelect>();
    dialog->columns = {{"Project", 180}, {"State", 100}};
    dialog->rows = {{true, {"Furnace", "measuring"}}, {false, {"Cold store", "stopped"}}};
    return dialog;
}

std::unique_ptr<QWidget> IconSelection()
{
    auto dialog = std::make_unique<XLVSelectionDialog>(UiText(), XLVS_SORTED);
    dialog->images = {LoadIcon(Icon::Project), LoadIcon(Icon::Window)};
    dialog->entries = {
        {{"Overview"}, 1}, {{"Furnace"}}, {{"Cold store north wing"}}, {{"Night shift"}, 1}, {{"Dryer"}}};
    return dialog;
}

std::unique_ptr<QWidget> CheckedLines()
{
    static std::vector<XLVSInfo> entries{
        {{"#", "Tag", "Unit"}}, {{"1", "Inlet temperature", "°C"}, 0, 0, true}, {{"2", "Pressure", "bar"}}};
    static XLVSOptions options{"Include math channels", true, {}, false};
    return std::make_unique<XLVSelectionDialog2>(UiText(), entries, &options);
}

} // namespace

void AddListExhibits(Exhibits& exhibits)
{
    exhibits.push_back({"list-cells", CellKinds});
    exhibits.push_back({"list-printed", PrintedPage});
    exhibits.push_back({"list-info-table", InfoTable});
    exhibits.push_back({"list-setting-table", SettingTableDialog});
    exhibits.push_back({"list-check-box-select", CheckBoxSelect});
    exhibits.push_back({"list-icon-selection", IconSelection});
    exhibits.push_back({"list-checked-lines", CheckedLines});
}
