#pragma once

#include "common/files/files.h"
#include "engine/audit/audit_action.h"
#include "toolkit/dialogs/x_dialog.h"

/// What the editors of the two table files share: the list of records and the handling of the file, which others may
/// read but not write while it is being edited.
class TableFileDialog : public XDialog {
public:
    static constexpr int IdRecord = 2786;
    static constexpr int IdSaveAs = 33000;

    /// Runs the editor, unless the file cannot be opened.
    void Edit(const QString& path);

protected:
    struct FileKind {
        const char* caption;
        const char* recordLabel;
        const char* saveTitle;
        Text filter;
        const char* extension;
        AuditAction auditAction;
    };

    explicit TableFileDialog(const FileKind& kind);

    virtual bool ReadTable(const QString& path) = 0;
    virtual bool WriteTable(const QString& path) const = 0;
    virtual QString CommentOf(int index) const = 0;
    /// Puts the current record into the controls.
    virtual void ShowRecord() = 0;
    /// Puts the controls into the current record. False when an entry is wrong, of which it tells the user.
    virtual bool StoreRecord() = 0;
    /// A last check of the whole table.
    virtual bool MayWrite() { return true; }

    void OnOK() override;
    void OnCancel() override;
    void OnAutoLogout() override;

    /// The records have fields of fixed size. Refuses a text whose stored form is longer.
    bool CheckRoom(QWidget* control, const QString& text, int maxLength);

    int CurrentIndex() const { return m_index; }
    /// Without storing the record that is left.
    void GoToRecord(int index);
    /// ShowRecord, which does not count as a change.
    void Refresh();
    void FillRecordList();
    /// The user has typed or chosen something: Cancel asks.
    void MarkModified();
    /// The table has changed, if only in a way that Cancel does not ask about: saving it is recorded.
    void MarkForAudit() { m_auditDue = true; }

private:
    bool HoldFile();
    void ShowFileState();
    bool WriteCurrentFile();
    void OnRecordChosen();
    void OnSaveAs();

    FileKind m_kind;
    XComboBox* m_records;
    QString m_path;
    File m_hold;
    int m_index = 0;
    bool m_readOnly = false;
    bool m_modified = false;
    bool m_auditDue = false;
    bool m_showing = false;
};
