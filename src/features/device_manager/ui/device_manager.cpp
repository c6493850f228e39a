#include "features/device_manager/ui/device_manager.h"

#include "common/connector.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/ui/texts.h"
#include "drivers/opc/texts.h"
#include "drivers/ui/driver_dialog_list.h"
#include "drivers/w750/w750_driver.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "features/device_manager/ui/device_catalogue.h"
#include "features/device_manager/ui/dm_view.h"
#include "features/device_manager/ui/texts.h"
#include "features/plc_editor/ui/plc_editor_frame.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/window_commands.h"
#include "workbench/main/window_openers.h"
#include "workbench/texts.h"
#include "workbench/windows/report_window.h"

#include <QPixmap>
#include <QShortcut>

// The automatic logout can close the window while one of its dialogs is open, so no command holds on to the view.

namespace {

constexpr Rect DefaultWindowRect = {0, 0, 700, 500};
constexpr int TrueColorDepth = 24;

bool IsCameraBeingEdited()
{
    if (TheEditedCamera() == NoDevice)
        return false;
    ShowMessage(text::CloseThermoWindowFirst);
    return true;
}

class DMFrameWnd : public XMDIFrame {
protected:
    bool CanClose() override
    {
        if (IsCameraBeingEdited())
            return false;
        if (TheExternalEdit().externalState != ExternalEditState::None &&
            AskQuestion(text::ExternalSetupWillBeLost) != REQ_CONFIRMED)
            return false;
        TheExternalEdit() = {};
        if (!isMaximized() && !isMinimized())
            ChangeLastSettings(
                [this](LastSettingsInfo& last) { last.deviceManagerWindow = Rect::FromQRect(geometry()); });
        return true;
    }
};

class SetupErrorWindow : public SetupReports {
public:
    void ShowErrors(const QStringList& lines) override { Show(LoadResourceText(text::SetupErrorColumn), lines); }

    void ShowUnsupportedTags(const QStringList& tags) override
    {
        Show(LoadResourceText(text::TagsNotSupportedByOpcServer), tags);
    }

private:
    static void Show(const QString& heading, const QStringList& lines)
    {
        OpenReportWindow(
            {.title = heading, .headers = {heading}, .columnWidths = {180}, .rows = lines, .size = {750, 350}});
    }

    Connection<SetupReports> m_connection{*this};
};

void RefreshWindow()
{
    if (DMView* view = FindOpenView<DMView>())
        view->RefreshDeviceRows();
}

/// The configuration windows hold indexes into the table.
bool CheckNoConfigurationOpen()
{
    const bool open = std::ranges::any_of(AllViews(), [](const XView* view) {
        return view->viewKind == WindowKind::Configuration && !(view->ParentFrame() && view->ParentFrame()->IsClosed());
    });
    if (open)
        ShowMessage(text::CloseConfigurationBeforeDevices);
    return !open;
}

void AddFromCatalogue()
{
    if (!CheckNoConfigurationOpen())
        return;
    const DeviceType type = SelectDeviceTypeFromCatalogue();
    if (IsThermalCameraType(type) && QPixmap::defaultDepth() < TrueColorDepth)
        ShowMessage(text::TrueColorNeeded);
    else if (type != DeviceType::None)
        AddDevice(type);
    RefreshWindow();
}

void OpenDeviceSettings(int index)
{
    // The service may have begun a measurement since the window was last refreshed.
    SyncDeviceStatusFromService();
    if (CheckNoConfigurationOpen() && CheckUserRight(Right::HandleDevices) && !IsCameraBeingEdited())
        EditDeviceSettings(index);
    RefreshWindow();
}

void RemoveSelectedDevices(const std::vector<int>& selected)
{
    // The window with a camera's image knows it by its place among the devices.
    if (!CheckNoConfigurationOpen() || IsCameraBeingEdited())
        return;
    const auto areFree = [&selected] {
        SyncDeviceStatusFromService();
        const bool free = std::ranges::min(selected) >= FirstRemovableDevice();
        if (!free)
            ShowMessage(text::DeviceInUse);
        return free;
    };
    // A measurement may begin while the question is open.
    if (areFree() && AskQuestion(text::ZelkServiceMessage, text::RemoveDevicesQuestion) == REQ_CONFIRMED && areFree())
        RemoveDevices(selected);
    RefreshWindow();
}

void ListProjectsUsingDevices(const std::vector<int>& selected)
{
    OpenReportWindow({.title = LoadResourceText(text::DevicesInProjects),
                      .headers = {QString()},
                      .columnWidths = {150},
                      .rows = FindProjectsUsingDevices(selected),
                      .size = {550, 350}});
}

/// Only some of these controllers have a setup.
bool HasControllerSetup(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    return device.type == DeviceType::W750 && W750Driver::SettingsOf(device).useSetupFunctions;
}

CommandState CanTransferSetup(int index)
{
    return CanTransferSetupOf(GetDevice(index).type) || HasControllerSetup(index);
}

bool CanEditSetup(int index)
{
    const DeviceType type = GetDevice(index).type;
    return HasOwnSetupEditor(type) || HasControllerSetup(index) ||
           (HasExternalSetupEditor(type) && TheExternalEdit().externalState == ExternalEditState::None &&
            TheEditedCamera() == NoDevice);
}

void ReceiveAndOfferEditing(int index)
{
    const std::optional<QString> file = ReceiveSetup(index);
    if (!file || !CheckUserRight(Right::EditSetup) || !CanEditSetup(index))
        return;
    const QString question = LoadResourceText(text::EditSetup) + '?';
    if (ShowRequestDialog(text::ZelkMessage, question, text::Yes, text::No, {RequestStyle::NoCancel}) == REQ_YES)
        EditSetup(index, *file);
}

void OpenQornEditor(int index)
{
    OpenPLCEditorFrame(
        {.path = W750Driver::SettingsOf(GetDevice(index)).commandFile, .editorFlag = 1, .deviceIndex = index});
}

bool CanTest(int index)
{
    return !IsAnyTypeOf(GetDevice(index).type, {DeviceType::TESTDRV, DeviceType::ALLDRV}) &&
           CanEditDeviceSettings(index);
}

using DeviceRule = std::function<CommandState(int index)>;

DeviceRule ForTypes(bool (*fits)(DeviceType))
{
    return [fits](int index) { return fits(GetDevice(index).type); };
}

CommandState LockState(int index)
{
    return {HasDeviceTrait(GetDevice(index).type, DeviceTrait::LocksSetup), !GetDevice(index).lockedSetup.isEmpty()};
}

void HandleCommandsOfOneDevice(DMView& view)
{
    const auto handle = [&view](CommandId id, Right right, const DeviceRule& rule, void (*action)(int)) {
        const auto run = [&view, action] {
            action(view.GetSelectedDevice());
            RefreshWindow();
        };
        view.Commands().Handle(id, run, [&view, right, rule] {
            const int index = view.GetSelectedDevice();
            CommandState state = index == NoDevice ? CommandState() : rule(index);
            state.enabled = state.enabled && CheckUserRight(right);
            return state;
        });
    };
    handle(DeviceCmd::Copy, Right::HandleDevices, ForTypes(CanCopyDeviceType), CopyDevice);
    handle(DeviceCmd::ReceiveSetup, Right::ReceiveSetup, CanTransferSetup, ReceiveAndOfferEditing);
    handle(DeviceCmd::SendSetup, Right::SendSetup, CanTransferSetup, SendSetup);
    handle(DeviceCmd::EditSetup, Right::EditSetup, CanEditSetup, [](int index) { EditSetup(index, {}); });
    handle(DeviceCmd::LockSetup, Right::LockSetup, LockState, ToggleSetupLock);
    handle(DeviceCmd::Test, Right::TestDevice, CanTest,
           [](int index) { CheckDeviceCommunication(index, TestReport::Always); });
    handle(DeviceCmd::SendCommands, Right::SendCommands,
           ForTypes([](DeviceType type) { return HasDeviceTrait(type, DeviceTrait::TakesUserCommands); }),
           ShowDeviceCommands);
    handle(DeviceCmd::QornEditor, Right::PlcEditor, ForTypes([](DeviceType type) { return type == DeviceType::W750; }),
           OpenQornEditor);
}

void HandleCommandsOfTable(DMView& view)
{
    CommandSet& commands = view.Commands();
    for (const bool details : {false, true}) {
        commands.Handle(
            details ? DeviceCmd::Details : DeviceCmd::LargeIcons, [&view, details] { view.ShowDetails(details); },
            [&view, details] { return CommandState(true, view.ShowsDetails() == details); });
    }
    commands.Handle(DeviceCmd::Add, AddFromCatalogue, [] { return CheckUserRight(Right::HandleDevices); });
    commands.Handle(
        DeviceCmd::Remove, [&view] { RemoveSelectedDevices(view.GetSelectedDevices()); },
        [&view] {
            const std::vector<int> selected = view.GetSelectedDevices();
            return CheckUserRight(Right::HandleDevices) && !selected.empty() && DeviceCount() > 1 &&
                   std::ranges::min(selected) >= FirstRemovableDevice();
        });
    commands.Handle(
        DeviceCmd::ListProjects, [&view] { ListProjectsUsingDevices(view.GetSelectedDevices()); },
        [&view] { return !view.GetSelectedDevices().empty(); });
    commands.Handle(
        Cmd::Help, [] { OpenManualAtTopic(text::TopicDeviceConfiguration.id); }, [] { return true; });

    view.onOpenDevice = OpenDeviceSettings;
    const auto remove = [&commands] { TheCommandRegistry().Execute(DeviceCmd::Remove, &commands); };
    new QShortcut(QKeySequence::Delete, &view, &view, remove, Qt::WidgetWithChildrenShortcut);
}

void DefineCommands()
{
    DefineViewCommand(DeviceCmd::LargeIcons, "&Large icons", NamedIcon("view-list-icons"));
    DefineViewCommand(DeviceCmd::Details, "&Details", NamedIcon("view-list-details"));
    DefineViewCommand(DeviceCmd::Add, "&Add device", LoadIcon(Icon::Add));
    DefineViewCommand(DeviceCmd::Remove, "Rem&ove device", LoadIcon(Icon::Remove));
    DefineViewCommand(DeviceCmd::Copy, "Copy selected device", LoadIcon(Icon::Copy));
    DefineViewCommand(DeviceCmd::ReceiveSetup, "&Receive setup", LoadIcon(Icon::Download));
    DefineViewCommand(DeviceCmd::SendSetup, "&Send setup", LoadIcon(Icon::Upload));
    DefineViewCommand(DeviceCmd::EditSetup, "&Edit setup", LoadIcon(Icon::Edit));
    DefineViewCommand(DeviceCmd::LockSetup, "Lock setup file to device", LoadIcon(Icon::Locked), "Lock setup");
    DefineViewCommand(DeviceCmd::Test, "&Test device", LoadIcon(Icon::Connected));
    DefineViewCommand(DeviceCmd::SendCommands, "Device commands", LoadIcon(Icon::Settings),
                      "Send control commands to device");
    DefineViewCommand(DeviceCmd::QornEditor, "QORN editor", LoadIcon(Icon::Script));
    DefineViewCommand(DeviceCmd::ListProjects, "Lists all projects with this device", LoadIcon(Icon::Find));
}

std::unique_ptr<MDIFrame> MakeWindow(const WindowRequest&)
{
    if (FindOpenView<DMView>())
        return nullptr;
    Connected<DockingBars>().HideForView();
    DefineCommands();
    auto view = std::make_unique<DMView>();
    HandleCommandsOfTable(*view);
    HandleCommandsOfOneDevice(*view);
    const MenuItem line = MenuItem::Separator();
    view->Commands().optionsMenu = {{DeviceCmd::LargeIcons},
                                    {DeviceCmd::Details},
                                    line,
                                    {DeviceCmd::Add},
                                    {DeviceCmd::Remove},
                                    line,
                                    {DeviceCmd::ReceiveSetup},
                                    {DeviceCmd::SendSetup},
                                    {DeviceCmd::EditSetup},
                                    line,
                                    {DeviceCmd::Test},
                                    {DeviceCmd::SendCommands},
                                    {DeviceCmd::QornEditor},
                                    line,
                                    {Cmd::Help, "&Help"}};
    const std::vector<MenuItem> buttons = {{DeviceCmd::LargeIcons},   {DeviceCmd::Details},
                                           {DeviceCmd::Add},          {DeviceCmd::Remove},
                                           {DeviceCmd::Copy},         line,
                                           {DeviceCmd::ReceiveSetup}, {DeviceCmd::SendSetup},
                                           {DeviceCmd::EditSetup},    line,
                                           {DeviceCmd::LockSetup},    line,
                                           {DeviceCmd::Test},         {DeviceCmd::SendCommands},
                                           {DeviceCmd::QornEditor},   line,
                                           {DeviceCmd::ListProjects}, {Cmd::Help}};
    auto frame = FrameWithToolBar(std::make_unique<DMFrameWnd>(), LoadResourceText(text::DeviceManagerTitle),
                                  std::move(view), buttons);
    Connected<FrameHost>().RegisterWindow(*frame);
    return frame;
}

} // namespace

MDIFrame* OpenDeviceManager(std::optional<QRect> placement)
{
    SyncDeviceStatusFromService();
    const Rect last = LastSettings()->deviceManagerWindow;
    return OpenWindow({.kind = WindowKind::DeviceManager,
                       .placement = placement.value_or((last.IsEmpty() ? DefaultWindowRect : last).ToQRect())},
                      WindowReuse::BringBack);
}

std::shared_ptr<void> RegisterDeviceManager()
{
    RegisterAllDriverDialogs();
    TheWindowRegistry().Register(WindowKind::DeviceManager, MakeWindow);
    TheCommandRegistry().Application().Handle(Cmd::DeviceConfiguration, [] { OpenDeviceManager(); });
    WindowCommandHandlers()[MF_CMD_UPDATE_DEVICE_VIEW] = [](const MainFrameCommandInfo&) { RefreshWindow(); };
    return std::make_shared<SetupErrorWindow>();
}
