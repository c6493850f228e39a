#include "drivers/wits/ui/wits_item_list_ctrl.h"

#include "common/format.h"
#include "common/texts.h"
#include "drivers/wits/texts.h"

namespace {

constexpr int RowHeight = 18;

} // namespace

WITSItemListCtrl::WITSItemListCtrl()
{
    AddColumn("#", 55, Qt::AlignHCenter);
    AddColumn("ID", 45);
    AddColumn(LoadResourceText(text::Tag), 85);
    AddColumn(LoadResourceText(text::WITSDescription), 210);
    AddColumn("Data", 85);
    SetRowHeight(RowHeight);
}

void WITSItemListCtrl::Show(const std::vector<WITSItemInfo>& items, const std::map<int, QString>& dataByCode)
{
    DeleteAllRowsAndData();
    for (const WITSItemInfo& item : items) {
        const int row = AddNumberedRow();
        SetCellText(row, Id, Format("%04d", item.code));
        SetCellText(row, Tag, item.tag);
        SetCellText(row, Description, item.description);
    }
    ShowData(dataByCode);
}

void WITSItemListCtrl::ShowData(const std::map<int, QString>& dataByCode)
{
    for (int row = 0; row < GetItemCount(); ++row) {
        if (const auto data = dataByCode.find(GetCellText(row, Id).toInt()); data != dataByCode.end())
            SetCellText(row, Data, data->second);
    }
}
