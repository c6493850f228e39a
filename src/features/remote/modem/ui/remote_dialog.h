#pragma once

#include "features/remote/modem/remote_control.h"
#include "toolkit/dialogs/x_dialog.h"

/// The phone book, from which calls are placed and ended. A call outlives it.
class RemoteDialog : public XDialog {
public:
    /// Also those of the entry's editor and of the status window.
    enum : int {
        IdList = 2959,
        IdDestination = 3055,
        IdChange = 3057,
        IdLine = 3214,
        IdNew = 3215,
        IdDelete = 3216,
        IdConnect = 3217,
        IdDisconnect = 3218,
        IdNumber = 3219,
        IdStatus = 3220,
        IdAnimation = 3589
    };

    explicit RemoteDialog(RemoteControl& control);

    /// Shows the book and its calls as they are now.
    void Refresh() { Fill(m_list->currentRow()); }

private:
    void OnOK() override;
    void OnCancel() override;
    void OnConnect();
    void OnDisconnect();
    void OnNewEntry();
    void OnDeleteEntry();
    void OnChangeDest();

    void AddEntryButtons(Form buttons);
    void Fill(int selected);
    void ShowSelected();
    /// Null for none.
    ConnectInfo* Selected() const;

    RemoteControl& m_control;
    Field<QListWidget> m_list;
    Field<XStatic> m_destination;
    Field<XStatic> m_line;
    Field<XStatic> m_number;
    Field<XStatic> m_status;
};

/// The command "Remote connection".
void OpenConnectionDialog(RemoteControl& control);
