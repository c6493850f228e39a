#pragma once

#include "drivers/opc/invalid_data.h"
#include "drivers/opc/ui/item_list_ctrl.h"
#include "toolkit/dialogs/x_dialog.h"

class QTabWidget;

/// The dialog for the items that a device reads and those that it writes. The buttons act on the visible list.
/// GUI thread.
class OPCItemDialog : public XDialog {
public:
    enum : int {
        IdTabs = 4079,
        IdReadList = 4049,
        IdWriteList = 2960,
        IdAddFromServer = 3512,
        IdAddManually = 3190,
        IdRemove = 3186,
        IdRemoveAll = 3178,
        IdReplaceFromServer = 3044,
        IdInvalidData = 4089,
        IdImport = 3901,
        IdExport = 3196,
        IdScript = 3223,
        IdBrowseScript = 4370,
    };

protected:
    OPCItemDialog(const UiText& title, bool readOnly);

    // In the constructor. The lists edit the caller's items, the dialog the rest.
    void Build(OPCItemListCtrl* readList, OPCItemListCtrl* writeList, QString& script);
    void AddDefinitionsButton(const UiText& caption, OPCInvalidDataInfo& invalidData);

    OPCItemListCtrl& VisibleList() const;
    bool IsWriteListVisible() const;

    /// A negative row adds, any other is replaced.
    virtual void TakeFromServer(int replacedRow) = 0;
    virtual void AddManually() = 0;
    /// The line of an item in a file, without its end.
    virtual QByteArray FileLine(int row) const = 0;
    virtual void InsertFileLines(QByteArrayView text, int position) = 0;

    /// Where to insert; nothing when the user cancels.
    std::optional<int> AskForPosition() const;

    bool OnValidate() override;
    void OnCancel() override;

    const bool readOnly;

private:
    void ImportItems();
    void ExportItems();
    /// Cancel does nothing while it runs.
    void TalkToServer(int replacedRow);

    QTabWidget* m_tabs = nullptr;
    OPCItemListCtrl* m_readList = nullptr;
    OPCItemListCtrl* m_writeList = nullptr;
    bool m_isBusy = false;
};
