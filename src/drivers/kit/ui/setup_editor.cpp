#include "drivers/kit/ui/setup_editor.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_table.h"
#include "toolkit/printing/print_document.h"
#include "toolkit/printing/print_grid_sheet.h"
#include "toolkit/style/icons.h"

#include <QScopeGuard>
#include <QScrollBar>
#include <QTabWidget>

namespace {

constexpr QSize SizeForPages(1000, 620);
constexpr QSize LeastPageSize(500, 250);

} // namespace

SetupEditorDialog::SetupEditorDialog(const UiText& title, DeviceType type, int deviceIndex, const QString& path,
                                     bool isReadOnly)
    : XDialog(title), readOnly(isReadOnly), m_type(type), m_deviceIndex(deviceIndex), m_path(path)
{
    SetCaption();
    SetInitialSize(SizeForPages.width(), SizeForPages.height());
    m_tabs = Body().Add(IdTabs, new QTabWidget);
    connect(m_tabs, &QTabWidget::currentChanged, SignalContext(), [this](int position) { OnPageChanged(position); });
    OkButton().SetVisible(false);
    if (readOnly)
        return;
    AddButton(IdSave, "Save", [this] { OnSave(); })->setIcon(NamedIcon("document-save"));
    AddButton(IdSaveAs, "Save as...", [this] { OnSaveAs(); });
}

void SetupEditorDialog::SetCaption()
{
    if (!m_path.isEmpty())
        setWindowTitle(Format("%s: %s", GetDeviceTypeName(m_type), GetFileBaseName(m_path)));
}

void SetupEditorDialog::AddPage(SetupListCtrl* list, int id, const UiText& title, bool hasChannels)
{
    SetControlId(*list, id);
    list->setMinimumSize(LeastPageSize);
    m_pages.push_back(list);
    m_channelPages += hasChannels ? 1 : 0;
    m_tabs->addTab(list, title);
}

void SetupEditorDialog::AddPrintButton(const QString& title, int pageCount)
{
    AddButton(IdPrint, "Print", [this, title, pageCount] { Print(title, pageCount); });
}

void SetupEditorDialog::OnPageChanged(int position)
{
    CommitEdits();
    if (m_shownPage < m_channelPages && position < m_channelPages)
        m_pages[position]->verticalScrollBar()->setValue(m_pages[m_shownPage]->verticalScrollBar()->value());
    m_shownPage = position;
}

void SetupEditorDialog::CommitEdits()
{
    for (SetupListCtrl* page : m_pages)
        page->CommitEdit();
}

void SetupEditorDialog::OnSave()
{
    CommitEdits();
    StoreEdits();
    if (CheckEdits())
        EndDialog(IdOk);
}

void SetupEditorDialog::OnSaveAs()
{
    CommitEdits();
    StoreEdits();
    if (!CheckEdits())
        return;
    const QString copy = MakeTempFileName();
    const auto removeCopy = qScopeGuard([&copy] { RemoveFile(copy); });
    DeviceCommandBlock block(DEV_CMD_SETUP_EXPORT, m_deviceIndex);
    if (!WriteFile(copy))
        return ServiceMessage(text::OperationFailed);
    AskDeviceSetupFileName(block, copy, {.choose = true});
    if (block.status != DEV_STATUS_CONTINUE || block.fileName.isEmpty() || !FollowsSaveAs())
        return;
    m_path = block.fileName;
    SetCaption();
}

void SetupEditorDialog::Print(const QString& title, int pageCount)
{
    CommitEdits();
    PageLayoutPtr layout;
    if (!GetLayoutSelection(layout, {.singleFrameOnly = true}))
        return;
    const QString name = GetFileBaseName(m_path);
    GridPrintSheet sheet;
    for (int page = 0; page < pageCount; ++page)
        AddListControlToPrintJob(*m_pages[page], sheet, Format("%s (%s)", m_tabs->tabText(page), name));
    GridSheetContent content(std::move(sheet.tables));
    PrintDocument({.name = StampedDocumentName(Format("%s (%s)", title, name)),
                   .layout = layout.get(),
                   .plainOrientation = PrinterOrientation::Landscape},
                  content, MakePrintScope(nullptr));
}

QString ChooseSetupToEdit(const DriverCall& call)
{
    DeviceCommandBlock& block = call.block;
    if (block.fileName.isEmpty()) {
        block.deviceType = call.device.type;
        block.fileName = call.device.lockedSetup.isEmpty() ? GetDeviceFileFilter(call.index, SetupPurpose::Edit)
                                                           : call.device.lockedSetup;
    }
    return block.fileName;
}

bool IsSetupForViewing(const DeviceCommandBlock& block)
{
    return static_cast<DeviceDialogMode>(block.parameter) != DeviceDialogMode::Full;
}

bool RunSetupEditor(const DriverCall& call, SetupEditorDialog& editor, const std::function<bool(const QString&)>& write)
{
    while (editor.DoModal() == IdOk) {
        call.block.fileName = editor.FilePath();
        if (write(editor.FilePath()))
            return true;
        ShowMessage(Format("%s\n%s", text::OperationFailed, editor.FilePath()));
    }
    return false;
}
