#include "features/project_editor/ui/grid/config_commands.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/texts.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/channel_table_export.h"
#include "features/project_editor/config_checks.h"
#include "features/project_editor/device_tags.h"
#include "features/project_editor/settings_commands.h"
#include "features/project_editor/texts.h"
#include "features/project_editor/ui/grid/dialogs/print_config_dialog.h"
#include "features/project_editor/ui/grid/dialogs/tag_management_dialog.h"
#include "features/project_editor/ui/grid/texts.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"
#include "toolkit/lists/texts.h"
#include "toolkit/printing/print_document.h"
#include "toolkit/style/toolkit_context.h"
#include "workbench/project/group_dialogs.h"
#include "workbench/project/project_dialogs.h"
#include "workbench/texts.h"

#include <tuple>

namespace {

constexpr int MaxCountDigits = 3;

std::optional<InsertPosition> AskInsertPosition()
{
    switch (ShowRequestDialog3(text::ZelkServiceMessage, text::InsertPosition, text::GridBottom, text::GridTop,
                               text::GridAtMarkedLine)) {
    case REQ_YES:
        return InsertPosition::Bottom;
    case REQ_ALTERNATIVE:
        return InsertPosition::Top;
    case REQ_NO:
        return InsertPosition::BeforeMarked;
    default:
        return std::nullopt;
    }
}

void PrintConfiguration(ConfigSession& session, const PrintSelection& selection, const PageLayout* layout)
{
    PrintDocument({.name = LoadResourceText(text::GridProjectConfiguration), .layout = layout},
                  MakePrintScope(&*session.editProject), [&] {
                      // A sample rate that is none leaves the project's own.
                      StoreScanChoices(session);
                      return std::make_shared<ConfigPrintout>(session, selection);
                  });
}

} // namespace

void OnAddChannels(ConfigSession& session)
{
    const auto entered = ShowInputWindow({.caption = text::GridNewChannelCount, .maxLength = MaxCountDigits});
    if (!entered)
        return;
    bool isNumber = false;
    const int count = ParseIntValue(*entered, &isNumber);
    if (!isNumber || count < 1)
        BeepDefault();
    else if (const std::optional<InsertPosition> position = AskInsertPosition())
        InsertChannels(session, *position, {.count = count});
}

void OnPasteChannels(ConfigSession& session)
{
    if (const std::optional<InsertPosition> position = AskInsertPosition())
        PasteChannels(session, *position);
}

void OnGroupManager(ConfigSession& session)
{
    ProjectSettings& settings = session.editProject->settings;
    // The dialog makes the root group and stores its options at once.
    const auto former = std::tuple(settings.groupManager, settings.groups);
    GMDialog dialog(*session.editProject);
    if (dialog.DoModal() != IdOk)
        std::tie(settings.groupManager, settings.groups) = former;
    else if (dialog.changed)
        MarkChanged(session, ChangeMark::GroupManager);
}

void OnProjectInfo(ConfigSession& session)
{
    if (PIDialog(*session.editProject, session.mayEditBase).DoModal() == IdOk && session.mayEditBase)
        session.SetModified();
}

void OnMathPlaceholders(ConfigSession& session)
{
    std::vector<IdentifierInfo>& aliases = session.editProject->settings.aliases;
    SettingTable table{.caption = text::GridPlaceholders,
                       .first = {.heading = text::GridPlaceholder},
                       .second = SettingTable::Column{.heading = text::GridPlainText}};
    for (const IdentifierInfo& alias : aliases) {
        table.first.values << alias.identifier;
        table.second->values << alias.replacement;
    }
    if (!RunSettingTable(table))
        return;
    std::vector<IdentifierInfo> edited;
    for (qsizetype row = 0; row < table.first.values.size(); ++row)
        edited.push_back({table.first.values[row], table.second->values.value(row)});
    if (edited == aliases)
        return;
    aliases = std::move(edited);
    session.mathModified = true;
    session.SetModified();
}

void OnGetDeviceSettings(ConfigSession& session)
{
    using Dialog = DialogTagManagement;
    TagManagement& settings = session.editProject->settings.tagManagement;
    const auto choices = [&settings] {
        return std::tuple(settings.targetColumn, settings.updateAutomatically, settings.useLockedSetups);
    };
    const auto former = choices();
    Dialog dialog(settings);
    int action = dialog.DoModal();
    for (; action == Dialog::ReceiveAll || action == Dialog::ReceiveSelected; action = dialog.DoModal())
        ReceiveDeviceTags(session, action == Dialog::ReceiveAll ? ChannelScope::All : ChannelScope::Marked);
    if (action == Dialog::SetAll || action == Dialog::SetSelected)
        TakeDeviceTags(session, action == Dialog::SetAll ? ChannelScope::All : ChannelScope::Marked);
    if (choices() != former)
        session.SetModified();
}

void OnExportChannelTable(ConfigSession& session)
{
    const QString name = session.editProject->Name().remove(u'*');
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .startFolder = GetProgramFolders().exports,
                                     .description = text::ExportFiles,
                                     .pattern = "*.csv",
                                     .defaultExtension = "csv",
                                     .initialName = Format("%s_%s.csv", name, text::GridConfiguration)});
    if (!path.isEmpty())
        ExportChannelTable(session, path);
}

void OnPrintConfiguration(ConfigSession& session)
{
    DialogPrintConfig dialog(*session.editProject, LastSettings()->configurationPrintSelections);
    if (dialog.DoModal() != IdOk)
        return;
    const PrintSelection selection = dialog.Selection();
    if (GetLayoutSelection(session.printLayout, {&*session.editProject, PrintLayoutSlot::Configuration, true}))
        PrintConfiguration(session, selection, session.printLayout.get());
    ChangeLastSettings([&](LastSettingsInfo& last) { last.configurationPrintSelections = selection.ToStored(); });
}
