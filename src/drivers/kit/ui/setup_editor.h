#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/kit/ui/setup_list_ctrl.h"
#include "toolkit/dialogs/x_dialog.h"

class QTabWidget;

/// Edits a setup file as several tables. A family adds the pages, and says how the edits are stored. GUI thread.
class SetupEditorDialog : public XDialog {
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
        IdPrint = 4041,
    };

    /// Where the edited setup belongs: the file that it came from, or the one of the last "Save as...".
    const QString& FilePath() const { return m_path; }

protected:
    SetupEditorDialog(const UiText& title, DeviceType type, int deviceIndex, const QString& path, bool readOnly);

    /// The pages with channels come first, and show the same rows.
    void AddPage(SetupListCtrl* list, int id, const UiText& title, bool hasChannels);
    const std::vector<SetupListCtrl*>& Pages() const { return m_pages; }
    /// "Print" puts the first of them on paper, in a document of that title.
    void AddPrintButton(const QString& title, int pageCount);
    void CommitEdits();

    virtual void StoreEdits() = 0;
    /// After `StoreEdits`. False, after telling the user, keeps a setup that is not right from being saved.
    virtual bool CheckEdits() { return true; }
    virtual bool WriteFile(const QString& path) = 0;
    /// Whether "Save" goes to the file of the last "Save as..." too.
    virtual bool FollowsSaveAs() const { return true; }

    /// The Enter key ends an edit, not the dialog.
    void OnOK() override {}

    const bool readOnly;

private:
    void SetCaption();
    void OnPageChanged(int position);
    void OnSave();
    void OnSaveAs();
    void Print(const QString& title, int pageCount);

    const DeviceType m_type;
    const int m_deviceIndex;
    QString m_path;
    QTabWidget* m_tabs = nullptr;
    std::vector<SetupListCtrl*> m_pages;
    int m_channelPages = 0;
    int m_shownPage = 0;
};

/// For `DEV_CMD_SETUP_EDIT`: the file that the block names, or else the device's or one of the user's choice. Empty
/// when cancelled.
QString ChooseSetupToEdit(const DriverCall& call);
bool IsSetupForViewing(const DeviceCommandBlock& block);
/// Shows the editor, then has `write` store the setup. When that fails the user is told, and is back in the editor.
/// False when nothing was saved.
bool RunSetupEditor(const DriverCall& call, SetupEditorDialog& editor,
                    const std::function<bool(const QString& path)>& write);
