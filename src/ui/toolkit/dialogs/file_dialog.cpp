#include "ui/toolkit/dialogs/file_dialog.h"

#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "ui/toolkit/dialogs/texts.h"
#include "ui/toolkit/style/toolkit_context.h"

#include <QFileDialog>
#include <QRegularExpression>

namespace {

/// Qt takes the wildcards from the parentheses at the end, so those of the description give way to the pattern.
QString NameFilter(const FilePrompt& prompt)
{
    static const QRegularExpression ownWildcards(R"(\s*\([^()]*\)\s*$)");
    const QString wildcards = QString(prompt.pattern).replace("*.*", "*").replace(';', ' ');
    return QString(prompt.description).remove(ownWildcards) + " (" + wildcards + ")";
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

} // namespace

QStringList RunFileDialog(const FilePrompt& prompt, QWidget* parent)
{
    QFileDialog dialog(DialogOwner(parent));
    SetKind(dialog, prompt.kind);
    if (!prompt.title.isEmpty())
        dialog.setWindowTitle(prompt.title);
    if (!prompt.pattern.isEmpty())
        dialog.setNameFilter(NameFilter(prompt));
    if (!prompt.okLabel.isEmpty())
        dialog.setLabelText(QFileDialog::Accept, prompt.okLabel);
    dialog.setDefaultSuffix(prompt.defaultExtension.section(';', 0, 0).section('.', -1).remove('*'));
    dialog.setDirectory(ToNativePath(MakeAbsolutePath(prompt.startFolder.isEmpty() ? "." : prompt.startFolder)));
    dialog.selectFile(QString(prompt.initialName).replace('\\', '/'));
    return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles() : QStringList();
}
