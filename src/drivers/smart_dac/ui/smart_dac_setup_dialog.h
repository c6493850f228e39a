#pragma once

#include "drivers/kit/ui/setup_editor.h"
#include "drivers/smart_dac/setup/setup_editing.h"

/// Edits a setup as five tables. GUI thread.
class DialogSmartDacEditSetup : public SetupEditorDialog {
public:
    /// The setup outlives the dialog, and has the edits after `IdOk`.
    DialogSmartDacEditSetup(SmartDacSetupInfo& setup, int deviceIndex, const QString& path, bool readOnly);

protected:
    void StoreEdits() override { m_editing.StoreEdits(); }
    bool WriteFile(const QString& path) override;

private:
    void AddTable(SmartDacPage page, int id, const Text& title);
    /// Where an edit changes what another page shows.
    void RefreshOtherPages(SmartDacPage page, int row);

    SmartDacSetupInfo& m_setup;
    SmartDacSetupEditing m_editing;
};

/// Serves `DEV_CMD_SETUP_EDIT`: lets the user edit the named file, or else one of his choice. False when nothing was
/// saved.
bool SmartDacEditSetup(const DriverCall& call);
