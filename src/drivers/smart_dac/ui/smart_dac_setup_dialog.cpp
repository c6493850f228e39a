#include "drivers/smart_dac/ui/smart_dac_setup_dialog.h"

#include "common/log/service_message.h"
#include "drivers/smart_dac/setup/setup_file.h"
#include "drivers/smart_dac/ui/smart_dac_list_ctrl.h"
#include "drivers/smart_dac/ui/texts.h"
#include "engine/texts.h"

DialogSmartDacEditSetup::DialogSmartDacEditSetup(SmartDacSetupInfo& setup, int deviceIndex, const QString& path,
                                                 bool isReadOnly)
    : SetupEditorDialog("SmartDac setup editor", setup.deviceType, deviceIndex, path, isReadOnly), m_setup(setup),
      m_editing(setup)
{
    AddTable(SmartDacPage::Input, IdInputPage, text::InputRangePage);
    AddTable(SmartDacPage::Alarms, IdAlarmPage, text::AlarmSettingsPage);
    AddTable(SmartDacPage::Extras, IdExtrasPage, text::ExtrasSheetCaption);
    if (!setup.mathChannels.empty()) {
        AddTable(SmartDacPage::Math, IdMathPage, text::GridFormula);
        AddTable(SmartDacPage::Constants, IdConstantsPage, text::ConstantsPage);
    }
    AddPrintButton("SmartDac Setup", static_cast<int>(Pages().size()));
}

void DialogSmartDacEditSetup::AddTable(SmartDacPage page, int id, const Text& title)
{
    const auto refreshOthers = [this, page](int row) { RefreshOtherPages(page, row); };
    AddPage(new SmartDacListCtrl(m_editing, page, readOnly, refreshOthers), id, title, page < SmartDacPage::Math);
}

void DialogSmartDacEditSetup::RefreshOtherPages(SmartDacPage page, int row)
{
    SetupListCtrl* const alarms = Pages()[static_cast<std::size_t>(SmartDacPage::Alarms)];
    if (page == SmartDacPage::Input)
        alarms->RefreshRow(row);
    else if (page == SmartDacPage::Math)
        alarms->RefreshRow(static_cast<int>(m_editing.Channels().size()) + row);
}

bool DialogSmartDacEditSetup::WriteFile(const QString& path)
{
    return SmartDacSaveSetupFile(path, m_setup);
}

bool SmartDacEditSetup(const DriverCall& call)
{
    const QString path = ChooseSetupToEdit(call);
    if (path.isEmpty())
        return false;
    SmartDacSetupInfo setup;
    const SmartDacLoadResult loaded = SmartDacLoadSetupFile(path, call.block.deviceType, setup);
    if (loaded == SmartDacLoadResult::Refused)
        ServiceMessage(text::FileWasModified);
    if (loaded != SmartDacLoadResult::Loaded)
        return false;
    DialogSmartDacEditSetup dialog(setup, call.index, path, IsSetupForViewing(call.block));
    return RunSetupEditor(call, dialog,
                          [&setup](const QString& target) { return SmartDacSaveSetupFile(target, setup); });
}
