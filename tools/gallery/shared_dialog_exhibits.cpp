#include "exhibit_list.h"

#include "engine/devices/table/device_gaps.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "features/acquisition_manager/ui/start_dialogs.h"
#include "workbench/dialogs/channel_selection_dialog.h"
#include "workbench/dialogs/devices/com_dialog.h"
#include "workbench/dialogs/devices/device_scalings_dialog.h"
#include "workbench/dialogs/devices/download_list_dialog.h"
#include "workbench/dialogs/devices/side_banner.h"
#include "workbench/dialogs/project_list_dialog.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/project/group_dialogs.h"
#include "workbench/project/project_data_dialog.h"
#include "workbench/project/project_dialogs.h"

namespace {

std::shared_ptr<CProject> MakeSampleProject()
{
    std::shared_ptr<CProject> project = MakeProject();
    project->files.path = "Kiln 2.pro";
    project->settings.autoStart.enabled = true;
    project->settings.sqlConnection = 0;
    project->settings.groupManager.width = GroupManagerWidth::Normal;
    for (const char* tag : {"Inlet temperature", "Outlet temperature", "Pressure"}) {
        Channel& channel = project->channels.Append({});
        channel.settings.inputName = QString::number(channel.number);
        channel.settings.tag = tag;
    }
    FindOrCreateGroup(*project, "Temperatures");
    SetGroupChannels(*project, "Temperatures", std::array{0, 1});
    SetGroupChannels(*project, {}, std::array{2});
    return project;
}

CProject& SampleProject()
{
    // Outlasts the process-wide lists that a project leaves when it ends.
    static const auto* project = new std::shared_ptr<CProject>(MakeSampleProject());
    return **project;
}

int SampleDevice()
{
    SetDeviceIdentity(GetDevice(0), {DeviceType::MODBUS, 1});
    SetDeviceCount(1);
    return 0;
}

std::unique_ptr<QWidget> ChannelSelection()
{
    auto dialog = std::make_unique<DialogChannelSelection>(&SampleProject());
    dialog->chosenNumbers = {0, 2};
    dialog->extra = {"Axis", 80, {"Left", "Right"}, {0, 0, 1}};
    return dialog;
}

std::unique_ptr<QWidget> SerialPort()
{
    auto dialog = std::make_unique<ComDialog>("COM3:");
    dialog->devicePath = "/dev/ttyUSB0";
    SideBanner::Init(*dialog, SampleDevice());
    return dialog;
}

std::unique_ptr<QWidget> Downloads()
{
    constexpr double Start = 1.7e9;
    QueueDeviceGap({SampleDevice(), Start, Start + 3600, Start + 4000, 2});
    return std::make_unique<DialogDownloadList>();
}

std::unique_ptr<QWidget> Scalings()
{
    auto dialog = std::make_unique<DialogDeviceScalings>();
    dialog->scalings = {{"AI 1", 4, 0, 20, 250, 1, -1, "°C"}, {"AI 2", 0, 0, 10, 16, 2, -1, "bar"}};
    return dialog;
}

} // namespace

void AddSharedDialogExhibits(Exhibits& exhibits)
{
    using std::make_unique;
    static BarcodeSettings barcode;
    const StartWindows windows{.text = true, .trend = true};
    const QStringList devices{"MODBUS - 1", "MODBUS - 2"};
    exhibits.insert(
        exhibits.end(),
        {
            {"shared-project-list",
             [] {
                 return make_unique<DialogProjectList>(ProjectList{{{"Kiln 1.pro"}, {"Kiln 2.pro"}}, {}});
             }},
            {"shared-channel-selection", ChannelSelection},
            {"shared-colour", [] { return make_unique<DialogColor>(Rgb(0, 90, 200)); }},
            {"shared-time-point", [] { return make_unique<DialogTimePoint>(); }},
            {"shared-old-files", [] { return make_unique<DialogHandlingOfOldFiles>(); }},
            {"shared-head-lines", [] { return make_unique<DialogWindowSettings>(); }},
            {"shared-gap-filling", [] { return make_unique<DialogGapFillingSettings>(); }},
            {"shared-barcode", [] { return make_unique<DialogBarCode>(barcode); }},
            {"shared-serial-port", SerialPort},
            {"shared-downloads", Downloads},
            {"shared-scalings", Scalings},
            {"project-data", [] { return make_unique<PDDialog>(SampleProject().shared_from_this()); }},
            {"project-info", [] { return make_unique<PIDialog>(SampleProject(), true); }},
            {"project-groups", [] { return make_unique<GMDialog>(SampleProject()); }},
            {"project-continue",
             [] {
                 return make_unique<AFContinueDialog>(AutoFileNumberPrompt{8, 7, 999});
             }},
            {"project-delete-logs", [] { return make_unique<LogDeleteDialog>(SampleProject()); }},
            {"start-dialog", [=] { return make_unique<DASetupDialog>(SampleProject(), windows, windows); }},
            {"start-test-actions", [] { return make_unique<DialogTestDAQActions>(TestAction::AlarmMessages); }},
            {"start-silent-devices", [=] { return make_unique<DialogDNRList>(devices, true); }},
            {"start-suspended-devices", [=] { return make_unique<DialogSuspendedList>(devices); }},
        });
}
