#include "drivers/universal/ui/ad_cmd_dialog.h"

#include "common/system/program_folders.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "drivers/universal/ui/ad_command_rows.h"
#include "drivers/universal/ui/ad_option_dialogs.h"
#include "drivers/universal/ui/texts.h"
#include "drivers/universal/universal_driver.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"
#include "engine/project/daf/texts.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QHeaderView>

namespace {

constexpr int LongestPattern = 30;
constexpr int TagNumberWidth = 40;
constexpr QSize InitialSize(900, 700);

struct TagColumn {
    Text heading;
    int width;
    int limit;
    QString ADTagInfo::*field;
};

/// They follow the column of the numbers.
constexpr std::array<TagColumn, 4> TagColumns = {{
    {text::Channel, 80, ADCommandRows::LongestName, &ADTagInfo::name},
    {text::Unit, 80, ADCommandRows::LongestName, &ADTagInfo::unit},
    {text::ADTagStart, 90, LongestPattern, &ADTagInfo::startPattern},
    {text::ADTagEnd, 90, LongestPattern, &ADTagInfo::endPattern},
}};

QString ChooseSettingFile(FilePrompt::Kind kind, const Text& title)
{
    const QString extension = GetDeviceTypeInfo(DeviceType::ALLDRV).setupExtension;
    return ChooseFile({.kind = kind,
                       .title = title,
                       .startFolder = GetProgramFolders().setups,
                       .description = text::ADSettingFiles,
                       .pattern = "*." + extension,
                       .defaultExtension = extension});
}

} // namespace

ADCmdDialog::ADCmdDialog(int deviceIndex, ADDeviceSettings settings)
    : XDialog("Control editor", nullptr, DialogButtons::OkCancelHelp), m_index(deviceIndex),
      m_inUse(IsDeviceInUse(deviceIndex)), m_settings(std::move(settings)), m_library(m_settings.library)
{
    SetHelpContext(text::ADHelpTopic.id);
    SetInitialSize(InitialSize.width(), InitialSize.height());
    AddHead();
    AddCommandList();
    Form foot = Body().Row();
    AddTagList(foot.Group("Channels with tag identifiers (Talk only):"));
    AddSettingButtons(foot.Column());
    AddButton(IdLoad, "Load settings", [this] { LoadSettings(); }).SetEnabled(!m_inUse);
    AddButton(IdSave, "Save settings", [this] { SaveSettings(); });
    AddButton(IdTest, "Test device", [this] { TestDevice(); });
    ShowSettings();
}

void ADCmdDialog::AddHead()
{
    const auto update = [this] { ADUpdateEditorControls(); };
    const auto mayEdit = [this] { return MayEdit(); };
    Form head = Body().Row();
    m_mode = head.Group("Operation mode:")
                 .Radios({}, m_settings.mode,
                         {{IdCommandBased, "Command based"}, {IdReceiveOnly, "Receive only (for Talk Only devices)"}})
                 .EnabledIf(mayEdit)
                 .OnChange(update);

    Form safety = head.Group("Safety:");
    m_lock = safety.Check(IdLock, "Lock buttons", m_settings.lockButtons).OnChange(update);
    safety.Check(IdLockAlways, "Lock always when opening", m_settings.lockAlways).EnabledIf([this] {
        return !m_lock->isChecked();
    });

    Form commands = Body().Group("Preparation/cleanup commands:").Row().EnabledIf(mayEdit);
    commands.Edit(IdStart, "Start:", m_settings.prepareCommand.text).MaxLength(ADCommandRows::LongestCommand);
    commands.Edit(IdStop, "Stop:", m_settings.cleanupCommand.text).MaxLength(ADCommandRows::LongestCommand);
    commands.Edit(IdTestCommand, "Test:", m_settings.testCommand.text).MaxLength(ADCommandRows::LongestCommand);
    commands.Button(IdOptions, "Options...", [this] { EditEndOfLine(); });
}

void ADCmdDialog::AddCommandList()
{
    Form list = Body().Group("Command list:");
    m_rows = list.Add(NoId, new ADCommandRows(m_settings.commands, m_library));
    Form buttons = list.Row().EnabledIf([this] { return MayEdit(ADMode::Commands); });
    buttons.Button(IdInsert, "Insert command...", [this] { MoveLines(text::InsertLinesAt, ADInsertLines); });
    buttons.Button(IdDelete, "Delete command...", [this] { MoveLines(text::ADDeleteLines, ADDeleteLines); });
}

void ADCmdDialog::AddTagList(Form form)
{
    m_tags = form.Add(IdTags, new XListCtrl).EnabledIf([this] { return MayEdit(ADMode::ReceiveOnly); });
    m_tags->gridLines = true;
    m_tags->highlightSelection = true;
    m_tags->keyboardNavigation = true;
    m_tags->AddColumn("#", TagNumberWidth);
    for (const TagColumn& column : TagColumns)
        m_tags->AddColumn(LoadResourceText(column.heading), column.width);
    m_tags->horizontalHeader()->setStretchLastSection(true);
    for (int row = 0; row < ADDeviceSettings::TagCount; ++row) {
        m_tags->AddRow({QString::number(row + 1)});
        for (int place = 1; const TagColumn& column : TagColumns) {
            m_tags->SetCellEditable(row, place);
            m_tags->SetCellTextLimit(row, place++, column.limit);
        }
    }
}

void ADCmdDialog::AddSettingButtons(Form form)
{
    form.Widget().setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    form.Button(IdLibrary, "User DLL settings...", [this] { EditLibrary(); }).EnabledIf([this] { return MayEdit(); });
    form.Button(IdOutputs, "Define output channels...", [this] { ADEditOutputCommands(m_settings); });
}

bool ADCmdDialog::MayEdit() const
{
    return !m_inUse && !m_lock->isChecked();
}

bool ADCmdDialog::MayEdit(ADMode mode) const
{
    return MayEdit() && (m_mode->Index() == static_cast<int>(ADMode::ReceiveOnly)) == (mode == ADMode::ReceiveOnly);
}

void ADCmdDialog::ADUpdateEditorControls()
{
    m_tags->CommitEdit();
    m_rows->AllowEditing(MayEdit(ADMode::Commands));
}

void ADCmdDialog::ShowSettings()
{
    m_settings.lockButtons |= m_settings.lockAlways;
    LoadFields();
    ADUpdateEditorControls();
    m_rows->ShowFromFirstLine();
    for (int row = 0; row < ADDeviceSettings::TagCount; ++row) {
        for (int place = 1; const TagColumn& column : TagColumns)
            m_tags->SetCellText(row, place++, m_settings.tags[row].*column.field);
    }
}

void ADCmdDialog::ReadTags()
{
    m_tags->CommitEdit();
    for (int row = 0; row < ADDeviceSettings::TagCount; ++row) {
        for (int place = 1; const TagColumn& column : TagColumns)
            m_settings.tags[row].*column.field = m_tags->GetCellText(row, place++);
    }
}

bool ADCmdDialog::TakeEntries()
{
    ReadTags();
    return SaveFields() && m_rows->ADReadEditorRows();
}

bool ADCmdDialog::OnValidate()
{
    if (!TakeEntries())
        return false;
    for (int row = 0; row < ADDeviceSettings::TagCount; ++row) {
        const ADTagInfo& tag = m_settings.tags[row];
        if (!tag.name.isEmpty() && (tag.startPattern.isEmpty() || tag.endPattern.isEmpty())) {
            m_tags->EnsureVisible(row);
            return Refuse(m_tags, Format(text::ADTagWithoutPattern, row + 1));
        }
    }
    return true;
}

void ADCmdDialog::EditEndOfLine()
{
    using LibraryOption = ADSendOptionDialog::LibraryOption;
    const bool transformed = m_library.Has(ADEntry::DLLPrepareCmd) || m_library.Has(ADEntry::DLLCleanupCmd);
    ADCmdInfo& start = m_settings.prepareCommand;
    if (ADSendOptionDialog(start, transformed ? LibraryOption::AlwaysOn : LibraryOption::Hidden).DoModal() != IdOk)
        return;
    for (ADCmdInfo* command : {&m_settings.cleanupCommand, &m_settings.testCommand}) {
        command->endMode = start.endMode;
        command->endCharacter = start.endCharacter;
    }
}

void ADCmdDialog::MoveLines(const Text& question, void (*move)(std::vector<ADCmdInfo>&, ADLineRange))
{
    const std::optional<ADLineRange> range = ADParseLineRange(ShowInputWindow({.caption = question}).value_or(""));
    if (!range || !TakeEntries())
        return;
    move(m_settings.commands, *range);
    m_rows->ShowRows();
}

void ADCmdDialog::EditLibrary()
{
    if (!TakeEntries() || DialogADDll(m_settings.library).DoModal() != IdOk)
        return;
    m_library = ADLibrary(m_settings.library);
    m_rows->ShowRows();
}

void ADCmdDialog::LoadSettings()
{
    const QString path = ChooseSettingFile(FilePrompt::Kind::Open, text::LoadSetupTitle);
    if (path.isEmpty())
        return;
    const std::optional<ADDeviceSettings> loaded = ADReadSettingFile(path);
    if (!loaded)
        return ShowMessage(text::UnknownFileFormat);
    m_settings = *loaded;
    m_settings.outputRows.assign(m_settings.outputCommands.size(), {FormerRow::Unknown});
    m_library = ADLibrary(m_settings.library);
    ShowSettings();
}

void ADCmdDialog::SaveSettings()
{
    if (!TakeEntries())
        return;
    const QString path = ChooseSettingFile(FilePrompt::Kind::Save, text::SaveSetup);
    if (!path.isEmpty() && !ADWriteSettingFile(path, m_settings))
        ShowMessage(Format("%s\n%s", text::OperationFailed, path));
}

void ADCmdDialog::TestDevice()
{
    if (!TakeEntries())
        return;
    if (m_settings.testCommand.text.isEmpty())
        ShowMessage(text::ADNoTestCommand);
    // The driver tests what the device has, so that gets the test command and the library for as long as it takes.
    const auto exchange = [this] {
        UniversalDriver::ChangeSettings(GetDevice(m_index), [this](ADDeviceSettings& settings) {
            std::swap(settings.testCommand, m_settings.testCommand);
            std::swap(settings.library, m_settings.library);
        });
    };
    const bool lends = !IsDeviceInUse(m_index);
    if (lends)
        exchange();
    CheckDeviceCommunication(m_index, TestReport::Always);
    if (lends)
        exchange();
}

std::optional<int> RunControlEditor(int deviceIndex, ADDeviceSettings& settings)
{
    ADCmdDialog dialog(deviceIndex, settings);
    if (dialog.DoModal() != IdOk)
        return std::nullopt;
    settings = dialog.Settings();
    return ADCountChannels(settings);
}
