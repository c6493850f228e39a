#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/smart_dac/ui/smart_dac_list_ctrl.h"
#include "toolkit/dialogs/x_dialog.h"

class QTabWidget;

/// Edits a setup as five tables. GUI thread.
class DialogSmartDacEditSetup : public XDialog {
public:
    enum : int {
        IdTabs = 4079,
        IdInputPage = 2959,
        IdAlarmPage = 2960,
        IdExtrasPage = 2961,
        IdMathPage = 2962,
        IdConstantsPage = 4467,
        IdSave = 3356,
        IdSaveAs = 3228,
    };

    /// The setup outlives the dialog, and has the edits after `IdOk`.
    DialogSmartDacEditSetup(SmartDacSetupInfo& setup, int deviceIndex, const QString& path, bool readOnly);

    /// Where the edited setup belongs: the file that it came from, or the one of the last "Save as...".
    const QString& FilePath() const { return m_path; }

protected:
    /// The Enter key ends an edit, not the dialog.
    void OnOK() override {}

private:
    void SetCaption();
    void AddPage(SmartDacPage page, int id, const Text& title);
    /// Where an edit changes what another page shows.
    void RefreshOtherPages(SmartDacPage page, int row);
    void OnPageChanged(int position);
    void OnSave();
    void OnSaveAs();
    void CommitEdits();

    SmartDacSetupInfo& m_setup;
    SmartDacSetupEditing m_editing;
    const int m_deviceIndex;
    QString m_path;
    const bool m_readOnly;
    QTabWidget* m_tabs = nullptr;
    std::vector<SmartDacListCtrl*> m_pages; ///< By `SmartDacPage`; a setup without math channels has three.
    int m_shownPage = 0;
};

/// Serves `DEV_CMD_SETUP_EDIT`: lets the user edit the named file, or else one of his choice. False when nothing was
/// saved.
bool SmartDacEditSetup(const DriverCall& call);
