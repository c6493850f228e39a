#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/wits/wits_settings.h"

#include <map>

/// The items that a device reads or writes, with what a scan has received for them. GUI thread.
class WITSItemListCtrl : public MarkedListCtrl {
public:
    enum Column : int {
        Number = MarkColumn,
        Id,
        Tag,
        Description,
        Data
    };

    WITSItemListCtrl();

    void Show(const std::vector<WITSItemInfo>& items, const std::map<int, QString>& dataByCode);
    /// Into the rows that are there, so that the list can be scrolled meanwhile.
    void ShowData(const std::map<int, QString>& dataByCode);
    void RemoveMarked(std::vector<WITSItemInfo>& items) const { EraseMarked(items); }
};
