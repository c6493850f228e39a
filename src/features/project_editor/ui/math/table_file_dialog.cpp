#include "features/project_editor/ui/math/table_file_dialog.h"

#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/file/texts.h"
#include "engine/project/model/tables/formula_tables.h"

#include <QScopedValueRollback>

namespace {

void ShowReadOnlyMessage()
{
    ServiceMessageText("File is read only!");
}

} // namespace

TableFileDialog::TableFileDialog(const FileKind& kind)
    : XDialog(kind.caption, nullptr, DialogButtons::OkCancelHelp), m_kind(kind),
      m_records(Body().Choice(IdRecord, kind.recordLabel, {}, {}).OnChange([this] { OnRecordChosen(); }))
{
    OkButton()->setText("Save file");
    OkButton()->SetBitmap(Icon::Save);
    AddButton(
        IdSaveAs, "Save as", [this] { OnSaveAs(); }, ButtonPlace::Main);
}

void TableFileDialog::Edit(const QString& path)
{
    m_path = path;
    m_readOnly = !HoldFile();
    if (!ReadTable(path))
        return ServiceMessage(text::CannotOpenFile);
    if (m_readOnly)
        ShowReadOnlyMessage();
    ShowFileState();
    FillRecordList();
    Refresh();
    DoModal();
    m_hold.Close();
}

bool TableFileDialog::HoldFile()
{
    m_hold.Close();
    m_hold = OpenFileShared(m_path, OpenMode::ReadWrite, Share::DenyWrite);
    return m_hold.IsOpen();
}

void TableFileDialog::ShowFileState()
{
    setWindowTitle(Format("%s:  %s%s", m_kind.caption, m_readOnly ? "!" : "", m_path));
    OkButton().SetEnabled(!m_readOnly);
}

void TableFileDialog::FillRecordList()
{
    QStringList lines;
    for (int index = 0; index < FormulaTableSize; ++index)
        lines += Format("%03d: %s", index + 1, CommentOf(index));
    const QSignalBlocker quiet(m_records);
    m_records->clear();
    m_records->addItems(lines);
    m_records->setCurrentIndex(m_index);
}

void TableFileDialog::Refresh()
{
    const QScopedValueRollback showing(m_showing, true);
    ShowRecord();
}

void TableFileDialog::GoToRecord(int index)
{
    const QSignalBlocker quiet(m_records);
    m_index = index;
    m_records->setCurrentIndex(index);
    Refresh();
}

void TableFileDialog::MarkModified()
{
    if (!m_showing)
        m_modified = m_auditDue = true;
}

void TableFileDialog::OnRecordChosen()
{
    const int chosen = m_records->currentIndex();
    {
        const QSignalBlocker quiet(m_records);
        m_records->setCurrentIndex(m_index);
    }
    if (StoreRecord())
        GoToRecord(chosen);
}

bool TableFileDialog::WriteCurrentFile()
{
    if (m_readOnly) {
        ShowReadOnlyMessage();
        return false;
    }
    // The file is replaced as a whole, which our own hold would refuse.
    m_hold.Close();
    const bool written = WriteTable(m_path);
    HoldFile();
    if (!written) {
        ServiceMessage(text::CannotWriteFile);
        return false;
    }
    if (m_auditDue)
        TheAuditTrail().LogProjectAction(m_kind.auditAction, nullptr, {m_path});
    m_modified = m_auditDue = false;
    return true;
}

void TableFileDialog::OnOK()
{
    if (StoreRecord() && MayWrite() && WriteCurrentFile())
        EndDialog(IdOk);
}

void TableFileDialog::OnSaveAs()
{
    if (!StoreRecord() || !MayWrite())
        return;
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = m_kind.saveTitle,
                                     .startFolder = GetProgramFolders().math,
                                     .description = m_kind.filter,
                                     .pattern = QString("*") + m_kind.extension,
                                     .defaultExtension = m_kind.extension});
    if (path.isEmpty())
        return;
    if (path == m_path) {
        WriteCurrentFile();
    } else if (!WriteTable(path)) {
        ServiceMessage(text::CannotOpenFile);
    } else {
        m_path = path;
        m_readOnly = !HoldFile();
        m_modified = m_auditDue = false;
        ShowFileState();
    }
}

void TableFileDialog::OnCancel()
{
    if (!m_modified || AskQuestion("Discard changes?") == REQ_CONFIRMED)
        XDialog::OnCancel();
}

void TableFileDialog::OnAutoLogout()
{
    // Nobody is there to answer the question.
    XDialog::OnCancel();
}

bool TableFileDialog::CheckRoom(QWidget* control, const QString& text, int maxLength)
{
    return ToStoredText(text).size() <= maxLength ||
           Refuse(control, "The text is too long for this file: a letter outside the Western European character set "
                           "takes the room of six.");
}
