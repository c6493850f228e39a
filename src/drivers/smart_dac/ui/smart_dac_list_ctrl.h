#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/smart_dac/setup/setup_editing.h"

/// A page of the setup editor. A click on a heading sets that column in all marked rows. GUI thread.
class SmartDacListCtrl : public MarkedListCtrl {
public:
    /// `onEdit` shows an edited row on the other pages; -1 stands for several.
    SmartDacListCtrl(SmartDacSetupEditing& editing, SmartDacPage page, bool readOnly,
                     std::function<void(int row)> onEdit);

    void RefreshRow(int row);
    void RefreshAll();

protected:
    void OnCellChoiceSelected(int row, int column, int index) override;
    void OnCellCheckChanged(int row, int column, bool checked) override;
    bool OnCellEditEnd(int row, int column, QString& typed) override;
    bool OnColumnClick(int column) override;

private:
    void AddColumns();
    void ShowChannel(int row);
    void ShowCell(int row, int column);
    void Edit(int row, int column, const QString& value);
    void SetColumnOfMarked(int column);

    SmartDacSetupEditing& m_editing;
    const SmartDacPage m_page;
    const bool m_readOnly;
    const std::function<void(int)> m_onEdit;
};
