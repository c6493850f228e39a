#include "drivers/opc/ui/item_dialog.h"

#include "drivers/kit/texts.h"
#include "drivers/kit/ui/channel_files.h"
#include "drivers/opc/ui/invalid_data_dialog.h"
#include "toolkit/lists/texts.h"

#include <QScopedValueRollback>
#include <QTabWidget>

namespace {

constexpr QSize ListSize(860, 300);
constexpr int PositionLength = 5;

} // namespace

OPCItemDialog::OPCItemDialog(const UiText& title, bool isReadOnly)
    : XDialog(title, nullptr, DialogButtons::OkCancelHelp), readOnly(isReadOnly)
{
}

void OPCItemDialog::Build(OPCItemListCtrl* readList, OPCItemListCtrl* writeList, QString& script)
{
    m_readList = readList;
    m_writeList = writeList;
    SetControlId(*readList, IdReadList);
    SetControlId(*writeList, IdWriteList);
    readList->setMinimumSize(ListSize);
    m_tabs = new QTabWidget;
    Body().Label("Channels used in ZELK:");
    Body().Add(IdTabs, m_tabs);
    m_tabs->addTab(readList, LoadResourceText(text::ReadChannelsTab));
    m_tabs->addTab(writeList, LoadResourceText(text::WriteChannelsTab));

    const bool canChange = !readOnly;
    Form items = Body().Group("Items:").Row();
    const auto addButton = [canChange](Form form, int id, const char* caption, Icon icon,
                                       const std::function<void()>& onClick) {
        form.Button(id, caption, onClick, icon).SetEnabled(canChange);
    };
    addButton(items, IdAddFromServer, "Add from server...", Icon::Server, [this] { TalkToServer(-1); });
    addButton(items, IdAddManually, "Add manually...", Icon::Add, [this] {
        VisibleList().ApplyListEdits();
        AddManually();
    });
    addButton(items, IdReplaceFromServer, "Replace from server...", Icon::Refresh, [this] {
        if (const int row = VisibleList().FirstMarkedRow(); row >= 0)
            TalkToServer(row);
    });
    addButton(items, IdRemove, "Remove item(s)", Icon::Remove, [this] {
        VisibleList().ApplyListEdits();
        VisibleList().RemoveMarked();
    });
    addButton(items, IdRemoveAll, "Remove all items", Icon::Delete, [this] { VisibleList().RemoveAll(); });

    Form groups = Body().Row();
    Form files = groups.Group("Import / Export:").Row();
    addButton(files, IdImport, "Import items", Icon::Import, [this] { ImportItems(); });
    files.Button(
        IdExport, "Export items", [this] { ExportItems(); }, Icon::Export);
    Form actions = groups.Group("Trigger actions:");
    const Field<XEdit> scriptEdit = actions.Edit(IdScript, "Run script:", script);
    actions.Beside(scriptEdit).BrowseButton(IdBrowseScript, [scriptEdit] {
        if (const QString path = SelectScriptFile(); !path.isEmpty())
            scriptEdit->setText(path);
    });
    OkButton().SetEnabled(canChange);
}

void OPCItemDialog::AddDefinitionsButton(const UiText& caption, OPCInvalidDataInfo& invalidData)
{
    AddButton(IdInvalidData, caption, [&invalidData] { DialogOPCDataDefinition(invalidData).DoModal(); });
}

OPCItemListCtrl& OPCItemDialog::VisibleList() const
{
    return IsWriteListVisible() ? *m_writeList : *m_readList;
}

bool OPCItemDialog::IsWriteListVisible() const
{
    return m_tabs->currentIndex() == 1;
}

void OPCItemDialog::TalkToServer(int replacedRow)
{
    VisibleList().ApplyListEdits();
    const QScopedValueRollback busy(m_isBusy, true);
    TakeFromServer(replacedRow);
}

std::optional<int> OPCItemDialog::AskForPosition() const
{
    const QString end = QString::number(VisibleList().ItemCount() + 1);
    const QString answer = ShowInputWindow({text::InsertPosition, PositionLength, XSI_NARROW, end}).value_or("");
    return answer.isEmpty() ? std::nullopt : std::optional(std::max(LeadingInt(answer) - 1, 0));
}

void OPCItemDialog::ImportItems()
{
    if (!VisibleList().ApplyListEdits())
        return;
    const QString path = SelectChannelFile(FileUse::Open);
    const std::optional<int> position = path.isEmpty() ? std::nullopt : AskForPosition();
    if (!position)
        return;
    if (const std::optional<QByteArray> content = ReadChannelFile(path))
        InsertFileLines(*content, *position);
}

void OPCItemDialog::ExportItems()
{
    if (!VisibleList().ApplyListEdits())
        return;
    const QString path = SelectChannelFile(FileUse::Save);
    if (path.isEmpty())
        return;
    QByteArray content;
    for (const int row : VisibleList().MarkedOrAllRows())
        content += FileLine(row) + "\r\n";
    WriteChannelFile(path, content);
}

bool OPCItemDialog::OnValidate()
{
    return m_readList->ApplyListEdits() && m_writeList->ApplyListEdits();
}

void OPCItemDialog::OnCancel()
{
    if (!m_isBusy)
        XDialog::OnCancel();
}
