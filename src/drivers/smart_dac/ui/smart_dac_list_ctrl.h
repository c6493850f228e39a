#pragma once

#include "drivers/kit/ui/setup_list_ctrl.h"
#include "drivers/smart_dac/setup/setup_editing.h"

/// A page of the setup editor. GUI thread.
class SmartDacListCtrl : public SetupListCtrl {
public:
    SmartDacListCtrl(SmartDacSetupEditing& editing, SmartDacPage page, bool readOnly,
                     std::function<void(int row)> onEdit);

protected:
    int FirstEditedColumn() const override;
    SetupCell Cell(int row, int column) const override { return m_editing.Cell(m_page, row, column); }
    void SetCell(int row, int column, const QString& value) override { m_editing.SetCell(m_page, row, column, value); }
    std::optional<SetupCell> OfferForColumn(int column, const std::vector<int>& marked) const override
    {
        return m_editing.OfferForColumn(m_page, column, marked);
    }
    void SetColumn(int column, const std::vector<int>& marked, const QString& value) override
    {
        m_editing.SetColumn(m_page, column, marked, value);
    }

private:
    void AddColumns();
    void ShowChannel(int row);

    SmartDacSetupEditing& m_editing;
    const SmartDacPage m_page;
};
