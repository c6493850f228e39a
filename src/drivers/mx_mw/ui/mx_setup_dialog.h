#pragma once

#include "drivers/kit/ui/setup_editor.h"
#include "drivers/mx_mw/setup/mx_setup_editing.h"

class MXListCtrl : public SetupListCtrl {
public:
    MXListCtrl(MXSetupEditing& editing, MXPage page, bool readOnly, std::function<void(int row)> onEdit);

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
    /// Of relays.
    std::optional<QString> AskSelection(const SetupCell& cell) override;

private:
    bool HasChannels() const { return m_page < MXPage::Math; }
    void AddColumns();

    MXSetupEditing& m_editing;
    const MXPage m_page;
};

/// Edits the setup of an MX100 or MW100 as three or five tables. GUI thread.
class DialogMXSetup : public SetupEditorDialog {
public:
    using Writer = std::function<bool(const QString& path, MXSetupData& setup)>;

    /// The setup outlives the dialog, and has the edits after `IdOk`.
    DialogMXSetup(MXSetupData& setup, int deviceIndex, const QString& path, bool readOnly, Writer write);

protected:
    void StoreEdits() override { m_editing.StoreEdits(); }
    bool WriteFile(const QString& path) override { return m_write(path, m_setup); }
    bool FollowsSaveAs() const override { return !m_editing.IsMW100(); }

private:
    void AddTable(MXPage page, int id, const Text& title);

    MXSetupData& m_setup;
    MXSetupEditing m_editing;
    const Writer m_write;
};

/// Serves `DEV_CMD_SETUP_EDIT` for both units. False when nothing was saved.
bool EditMXSetup(const DriverCall& call, const std::function<bool(const QString&, DeviceType, MXSetupData&)>& read,
                 const DialogMXSetup::Writer& write);
