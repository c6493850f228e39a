#pragma once

#include "drivers/kit/ui/setup_editor.h"
#include "drivers/w750/setup/setup_editing.h"

class W750SetupListCtrl : public SetupListCtrl {
public:
    W750SetupListCtrl(W750SetupEditing& editing, W750SetupPage page, bool readOnly,
                      std::function<void(int row)> onEdit);

protected:
    int FirstEditedColumn() const override;
    SetupCell Cell(int row, int column) const override { return m_editing.Cell(m_page, row, column); }
    void SetCell(int row, int column, const QString& value) override { m_editing.SetCell(m_page, row, column, value); }
    std::optional<SetupCell> OfferForColumn(int column, const std::vector<int>& /*marked*/) const override
    {
        return m_editing.OfferForColumn(m_page, column);
    }
    void SetColumn(int column, const std::vector<int>& marked, const QString& value) override
    {
        m_editing.SetColumn(m_page, column, marked, value);
    }
    QString ColumnPrompt(int column) const override;
    /// A port's settings and a device's registers have dialogs of their own.
    bool OnCellButton(int row, int column, QString& text) override;

private:
    bool HasChannels() const { return m_page <= W750SetupPage::Alarms; }

    W750SetupEditing& m_editing;
    const W750SetupPage m_page;
};

/// Edits the setup of a QORN controller as six tables. GUI thread.
class DialogW750EditSetup : public SetupEditorDialog {
public:
    enum : int {
        IdMathTable = 2961,
        IdRtuTable = 2962,
        IdTcpTable = 4467,
        IdOutputsTable = 4468,
        IdDeEnergize = 3875
    };

    /// The setup outlives the dialog, and has the edits after `IdOk`.
    DialogW750EditSetup(W750SetupImage& setup, int deviceIndex, const QString& path, bool readOnly);

protected:
    void StoreEdits() override;
    bool CheckEdits() override;
    bool WriteFile(const QString& path) override { return WriteW750SetupFile(path, m_setup); }

private:
    void AddTable(W750SetupPage page, int id, const UiText& title);
    void SelectDeEnergizedOutputs();

    W750SetupImage& m_setup;
    W750SetupEditing m_editing;
};

/// Serves `DEV_CMD_SETUP_EDIT`. False when nothing was saved.
bool EditW750Setup(const DriverCall& call);
