#include "drivers/smart_dac/ui/smart_dac_setup_dialog.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/smart_dac/setup/setup_file.h"
#include "drivers/smart_dac/ui/texts.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/texts.h"
#include "toolkit/style/icons.h"

#include <QScopeGuard>
#include <QScrollBar>
#include <QTabWidget>

namespace {

constexpr QSize SizeForPages(1000, 620);
constexpr QSize LeastPageSize(500, 250);
constexpr int ChannelPages = 3;

} // namespace

DialogSmartDacEditSetup::DialogSmartDacEditSetup(SmartDacSetupInfo& setup, int deviceIndex, const QString& path,
                                                 bool readOnly)
    : XDialog("SmartDac setup editor"), m_setup(setup), m_editing(setup), m_deviceIndex(deviceIndex), m_path(path),
      m_readOnly(readOnly)
{
    SetCaption();
    SetInitialSize(SizeForPages.width(), SizeForPages.height());
    m_tabs = Body().Add(IdTabs, new QTabWidget);
    AddPage(SmartDacPage::Input, IdInputPage, text::InputRangePage);
    AddPage(SmartDacPage::Alarms, IdAlarmPage, text::AlarmSettingsPage);
    AddPage(SmartDacPage::Extras, IdExtrasPage, text::ExtrasSheetCaption);
    if (!setup.mathChannels.empty()) {
        AddPage(SmartDacPage::Math, IdMathPage, text::GridFormula);
        AddPage(SmartDacPage::Constants, IdConstantsPage, text::ConstantsPage);
    }
    connect(m_tabs, &QTabWidget::currentChanged, SignalContext(), [this](int position) { OnPageChanged(position); });
    OkButton().SetVisible(false);
    if (readOnly)
        return;
    AddButton(IdSave, "Save", [this] { OnSave(); })->setIcon(NamedIcon("document-save"));
    AddButton(IdSaveAs, "Save as...", [this] { OnSaveAs(); });
}

void DialogSmartDacEditSetup::SetCaption()
{
    if (!m_path.isEmpty())
        setWindowTitle(Format("%s: %s", GetDeviceTypeName(m_setup.deviceType), GetFileBaseName(m_path)));
}

void DialogSmartDacEditSetup::AddPage(SmartDacPage page, int id, const Text& title)
{
    auto* const list =
        new SmartDacListCtrl(m_editing, page, m_readOnly, [this, page](int row) { RefreshOtherPages(page, row); });
    SetControlId(*list, id);
    list->setMinimumSize(LeastPageSize);
    m_tabs->addTab(list, LoadResourceText(title));
    m_pages.push_back(list);
}

void DialogSmartDacEditSetup::RefreshOtherPages(SmartDacPage page, int row)
{
    const auto alarms = static_cast<std::size_t>(SmartDacPage::Alarms);
    if (page == SmartDacPage::Input)
        m_pages[alarms]->RefreshRow(row);
    else if (page == SmartDacPage::Math)
        m_pages[alarms]->RefreshRow(static_cast<int>(m_editing.Channels().size()) + row);
}

void DialogSmartDacEditSetup::OnPageChanged(int position)
{
    CommitEdits();
    // The pages of the channels show the same rows.
    if (m_shownPage < ChannelPages && position < ChannelPages)
        m_pages[position]->verticalScrollBar()->setValue(m_pages[m_shownPage]->verticalScrollBar()->value());
    m_shownPage = position;
}

void DialogSmartDacEditSetup::CommitEdits()
{
    for (SmartDacListCtrl* page : m_pages)
        page->CommitEdit();
}

void DialogSmartDacEditSetup::OnSave()
{
    CommitEdits();
    m_editing.StoreEdits();
    EndDialog(IdOk);
}

void DialogSmartDacEditSetup::OnSaveAs()
{
    CommitEdits();
    m_editing.StoreEdits();
    const QString copy = MakeTempFileName();
    const auto removeCopy = qScopeGuard([&copy] { RemoveFile(copy); });
    DeviceCommandBlock block(DEV_CMD_SETUP_EXPORT, m_deviceIndex);
    if (!SmartDacSaveSetupFile(copy, m_setup))
        return ServiceMessage(text::OperationFailed);
    AskDeviceSetupFileName(block, copy, {.choose = true});
    if (block.status != DEV_STATUS_CONTINUE || block.fileName.isEmpty())
        return;
    m_path = block.fileName;
    SetCaption();
}

bool SmartDacEditSetup(const DriverCall& call)
{
    DeviceCommandBlock& block = call.block;
    if (block.fileName.isEmpty()) {
        block.deviceType = call.device.type;
        block.fileName = call.device.lockedSetup.isEmpty() ? GetDeviceFileFilter(call.index, SetupPurpose::Edit)
                                                           : call.device.lockedSetup;
    }
    if (block.fileName.isEmpty())
        return false;
    SmartDacSetupInfo setup;
    const SmartDacLoadResult loaded = SmartDacLoadSetupFile(block.fileName, block.deviceType, setup);
    if (loaded == SmartDacLoadResult::Refused)
        ServiceMessage(text::FileWasModified);
    if (loaded != SmartDacLoadResult::Loaded)
        return false;
    const bool viewOnly = static_cast<DeviceDialogMode>(block.parameter) != DeviceDialogMode::Full;
    DialogSmartDacEditSetup dialog(setup, call.index, block.fileName, viewOnly);
    if (dialog.DoModal() != IdOk)
        return false;
    block.fileName = dialog.FilePath();
    const bool saved = SmartDacSaveSetupFile(block.fileName, setup);
    if (!saved)
        ShowMessage(Format("%s\n%s", text::OperationFailed, block.fileName));
    return saved;
}
