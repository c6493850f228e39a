#include "toolkit/dialogs/file_dialog.h"

#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/format.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/settings/files/program_files.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/users.h"
#include "toolkit/dialogs/qt_dialogs.h"
#include "toolkit/dialogs/qt_drive_guard.h"
#include "toolkit/dialogs/texts.h"
#include "toolkit/style/toolkit_context.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAction>
#include <QApplication>
#include <QDateTime>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QHeaderView>
#include <QLocale>
#include <QRegularExpression>
#include <QShortcut>
#include <QTimer>
#include <QTreeView>

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>

namespace {

QString& DefaultFolder()
{
    static QString folder;
    return folder;
}

/// Qt takes the wildcards from the parentheses at the end, so those of the description give way to the pattern.
QString NameFilter(const QString& description, const QString& pattern)
{
    static const QRegularExpression ownWildcards(R"(\s*\([^()]*\)\s*$)");
    const QString wildcards = QString(pattern).replace("*.*", "*").replace(';', ' ');
    return QString(description).remove(ownWildcards) + " (" + wildcards + ")";
}

QStringList NameFilters(const FilePrompt& prompt)
{
    QStringList filters{NameFilter(prompt.description, prompt.pattern)};
    for (const FileFilter& filter : prompt.furtherFilters)
        filters.append(NameFilter(filter.description, filter.pattern));
    return filters;
}

/// "*.bmp;jpg" gives "bmp" and "jpg".
QStringList Extensions(const FilePrompt& prompt)
{
    QStringList extensions;
    for (const QString& entry : prompt.defaultExtension.split(';'))
        extensions.append(entry.section('.', -1).remove('*'));
    extensions.removeAll(QString());
    return extensions;
}

QString StartFolder(const FilePrompt& prompt)
{
    for (const QString& folder : {prompt.startFolder, DefaultFolder(), GetProgramFolders().work}) {
        if (!folder.isEmpty())
            return folder;
    }
    return ".";
}

void SetKind(QFileDialog& dialog, FilePrompt::Kind kind)
{
    switch (kind) {
    case FilePrompt::Kind::Open:
    case FilePrompt::Kind::OpenSeveral:
        dialog.setWindowTitle(LoadResourceText(text::OpenFileTitle));
        dialog.setFileMode(kind == FilePrompt::Kind::Open ? QFileDialog::ExistingFile : QFileDialog::ExistingFiles);
        break;
    case FilePrompt::Kind::Save:
        dialog.setWindowTitle(LoadResourceText(text::SaveAsTitle));
        dialog.setAcceptMode(QFileDialog::AcceptSave);
        break;
    case FilePrompt::Kind::Folder:
        dialog.setFileMode(QFileDialog::Directory);
        dialog.setOption(QFileDialog::ShowDirsOnly);
        break;
    }
}

bool IsForProjects(const FilePrompt& prompt)
{
    return prompt.pattern.split(';').contains("*.pro", Qt::CaseInsensitive);
}

/// A project is many files, and the dialog's own commands would delete, rename or move one of them.
void KeepFiles(const QFileDialog& dialog)
{
    for (const char* name : {"qt_rename_action", "qt_delete_action"}) {
        if (auto* action = dialog.findChild<QAction*>(name))
            action->setVisible(false);
    }
    for (QAbstractItemView* view : dialog.findChildren<QAbstractItemView*>()) {
        view->setDragDropMode(QAbstractItemView::NoDragDrop);
        view->setEditTriggers(QAbstractItemView::NoEditTriggers);
        for (QShortcut* shortcut : view->findChildren<QShortcut*>())
            shortcut->setEnabled(shortcut->key() != QKeySequence(QKeySequence::Delete));
    }
}

/// Takes away all that changes files: the keys and the menu for deleting and renaming, dragging, and new folders.
void Restrict(QFileDialog& dialog)
{
    dialog.setOption(QFileDialog::ReadOnly);
    for (QAbstractItemView* view : dialog.findChildren<QAbstractItemView*>()) {
        view->setContextMenuPolicy(Qt::PreventContextMenu);
        view->setDragDropMode(QAbstractItemView::NoDragDrop);
        view->setEditTriggers(QAbstractItemView::NoEditTriggers);
    }
    if (auto* newFolder = dialog.findChild<QAbstractButton*>("newFolderButton"))
        newFolder->hide();
}

/// The usual widths of the columns cut sizes in bytes, and the long dates that a system without a locale writes.
void MakeRoomForDetails(QFileDialog& dialog)
{
    constexpr int NameColumn = 0;
    constexpr int SizeColumn = 1;
    constexpr int DateColumn = 3;
    constexpr int Margin = 12;
    if (const auto* details = dialog.findChild<QTreeView*>("treeView")) {
        QHeaderView& header = *details->header();
        const auto makeRoom = [&](int column, const QString& text) {
            const int width = details->fontMetrics().horizontalAdvance(text) + Margin;
            header.resizeSection(column, std::max(header.sectionSize(column), width));
        };
        const QLocale locale = QLocale::system();
        const int usualSize = header.sectionSize(SizeColumn);
        makeRoom(SizeColumn, locale.formattedDataSize(1000));
        // So that the dates stay in sight.
        header.resizeSection(NameColumn, header.sectionSize(NameColumn) + usualSize - header.sectionSize(SizeColumn));
        makeRoom(DateColumn, locale.toString(QDateTime::currentDateTime(), QLocale::ShortFormat));
    }
}

bool KeepsExtension(const FilePrompt& prompt, const QString& path)
{
    const QStringList extensions = Extensions(prompt);
    return extensions.isEmpty() || extensions.contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
}

QString WithExtension(const FilePrompt& prompt, const QString& path)
{
    const QFileInfo file(path);
    bool isPartOfName = false; // as in "Hall 30.12" and "Dr. Miller"
    file.suffix().toULongLong(&isPartOfName);
    isPartOfName |= file.suffix().contains(u' ');
    const bool hasExtension = file.fileName().contains('.') && !isPartOfName;
    return hasExtension || KeepsExtension(prompt, path) ? path : path + '.' + Extensions(prompt).first();
}

bool ConfirmsReplacing(const QString& path, bool isProject)
{
    const char* question = isProject ? "%s already exists.\nDo you want to replace it and all its data?"
                                     : "%s already exists.\nDo you want to replace it?";
    return !QFileInfo::exists(path) || AskQuestion(Format(question, QFileInfo(path).fileName())) == REQ_CONFIRMED;
}

/// A project, a batch, or a file that lies beside its project and carries that one's name, such as a recording.
bool BelongsToProject(const QString& path)
{
    const QFileInfo file(QFileInfo(path).canonicalFilePath());
    if (!file.exists() || QStringList{"pro", "baf"}.contains(file.suffix(), Qt::CaseInsensitive))
        return file.exists();
    return IsFollowUpFileExtension(file.fileName()) &&
           std::ranges::any_of(file.dir().entryList({"*.pro"}, QDir::Files),
                               [&](const QString& project) { return IsFollowUpFileOf(project, file.fileName()); });
}

struct GuardedDialog {
    explicit GuardedDialog(QWidget* parent) : dialog(parent)
    {
        // A dialog that still waits at the end of the program must not leave the guard in Qt's list.
        QObject::connect(qApp, &QObject::destroyed, &dialog, [this] { guard.reset(); });
    }

    std::optional<QtDriveGuard> guard{std::in_place};
    QFileDialog dialog;
};

/// Qt's dialog waits at its end for the thread that looks at the folder's entries. So while a drive among them is
/// silent, it is only hidden.
void End(GuardedDialog* closed)
{
    constexpr std::chrono::seconds LookPause(10);
    if (closed->guard->HasLateDrive()) {
        closed->dialog.setParent(nullptr);
        QTimer::singleShot(LookPause, [closed] { End(closed); });
    } else {
        delete closed;
    }
}

} // namespace

SecureFileDialogMode GetSecureFileDialogMode()
{
    if (!TheAuditTrail().IsActive())
        return SecureFileDialogMode::Off;
    return Settings()->auditTrailFlags.Has(AuditTrailFlag::ModernFileRequester) ? SecureFileDialogMode::Relaxed
                                                                                : SecureFileDialogMode::Restricted;
}

void SetFileDialogDirectory(const QString& folder)
{
    DefaultFolder() = folder;
}

bool MayWriteOver(const QString& path, const QStringList& ownKinds)
{
    const bool isOwnKind = ownKinds.contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
    if (!IsProgramFile(path) && (isOwnKind || !BelongsToProject(path)))
        return true;
    ShowMessage("The program needs this file, which cannot be replaced.\nPlease choose another name or folder.");
    return false;
}

QStringList RunFileDialog(const FilePrompt& prompt, QWidget* parent)
{
    const SecureFileDialogMode mode = GetSecureFileDialogMode();
    const FileDialogStyle style = Startup()->fileDialogStyle;
    const bool ownDialog = mode == SecureFileDialogMode::Restricted ||
                           (style != FileDialogStyle::Modern && style != FileDialogStyle::Classic);

    // Whoever deletes or renames the program's own files does away with the users and the records.
    const bool isForProjects = IsForProjects(prompt);
    const bool keepsFiles = isForProjects || !HasFullAccess();
    const std::unique_ptr<GuardedDialog, decltype(&End)> guarded(new GuardedDialog(DialogOwner(parent)), End);
    QFileDialog& dialog = guarded->dialog;
    // Nothing can be taken away from a desktop's dialog.
    dialog.setOption(QFileDialog::DontUseNativeDialog, ownDialog || keepsFiles);
    // Qt's question speaks of one file only.
    dialog.setOption(QFileDialog::DontConfirmOverwrite, isForProjects);
    SetKind(dialog, prompt.kind);
    if (keepsFiles)
        KeepFiles(dialog);
    if (mode == SecureFileDialogMode::Restricted)
        Restrict(dialog);
    MakeRoomForDetails(dialog);
    if (!prompt.title.isEmpty())
        dialog.setWindowTitle(prompt.title);
    if (!prompt.pattern.isEmpty())
        dialog.setNameFilters(NameFilters(prompt));
    if (!prompt.okLabel.isEmpty())
        dialog.setLabelText(QFileDialog::Accept, prompt.okLabel);
    // Many desktops' own dialogs ask about replacing a file before Qt adds the extension, and so about the wrong one.
    const bool saves = prompt.kind == FilePrompt::Kind::Save;
    if (!saves)
        dialog.setDefaultSuffix(Extensions(prompt).value(0));
    dialog.setDirectory(ToNativePath(MakeAbsolutePath(StartFolder(prompt))));
    dialog.selectFile(QString(prompt.initialName).replace('\\', '/'));
    AdoptQtDialog(dialog);
    // Somebody else may log in meanwhile, and must not finish what the first user began.
    const LoginInfo user = GetLoginInfo();
    if (dialog.exec() != QDialog::Accepted || (GetLoginInfo() != user && !HasFullAccess()))
        return {};

    const QStringList paths = dialog.selectedFiles();
    if (!saves || paths.isEmpty())
        return paths;
    const QString path = WithExtension(prompt, paths.first());
    const bool isSecure = ownDialog && mode != SecureFileDialogMode::Off;
    const bool replacesRestricted = !HasFullAccess() && QFileInfo::exists(path);
    if ((isSecure || replacesRestricted) && !KeepsExtension(prompt, path)) {
        ShowMessage(text::SystemMessage, text::ExtensionChangeNotAllowed);
        return {};
    }
    const bool isConfirmed = path == paths.first() && !isForProjects;
    if (MayWriteOver(path, Extensions(prompt)) && (isConfirmed || ConfirmsReplacing(path, isForProjects)))
        return {path};
    FilePrompt again = prompt;
    again.initialName = path;
    return RunFileDialog(again, parent);
}
