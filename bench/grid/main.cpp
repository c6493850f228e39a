// How long a user waits for the configuration window of a large project.
//   bench-grid [CHANNELS]

#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/scan/scan_devices.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/ui/grid/channel_grid.h"
#include "features/project_editor/ui/grid/config_frame.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/project_editor/ui/grid/config_window.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QScrollBar>

#include <cstdio>
#include <functional>

namespace {

constexpr int DefaultChannels = 10000;
constexpr int ScrollSteps = 200;
constexpr int FormulaSpacing = 10;
constexpr QSize WindowSize(1900, 1000);

/// The time includes the layout and the painting that the action causes.
void Measure(const char* name, int repeats, const std::function<void(int)>& action)
{
    QElapsedTimer timer;
    timer.start();
    for (int i = 0; i < repeats; ++i) {
        action(i);
        QApplication::processEvents();
        QApplication::processEvents();
    }
    std::printf("%-40s %9.2f ms\n", name, static_cast<double>(timer.nsecsElapsed()) / 1e6 / repeats);
}

std::shared_ptr<CProject> MakeLargeProject(int count)
{
    DeviceInterfaceData& device = GetDevice(0);
    SetDeviceIdentity(device, {DeviceType::MODBUS, 1});
    device.active = true;
    device.channels = count;
    SetDeviceCount(1);
    SetDefaultChannelNames(0, count);

    const std::shared_ptr<CProject> project = MakeProject();
    project->run.condition.Clear(ProjectState::NeverSaved);
    for (ColumnLayoutEntry& column : project->settings.columns)
        column.visible = true;
    for (int number = 1; number <= count; ++number) {
        Channel& channel = project->channels.Append({});
        channel.settings.deviceType = device.type;
        channel.settings.specifier = device.specifier;
        channel.settings.inputName = QString::number(number);
        channel.settings.tag = "Temperature " + channel.settings.inputName;
        channel.settings.levels[0].enabled = true;
        if (number % FormulaSpacing == 0) {
            channel.settings.options.Set(ChannelOption::MathOn);
            ChangeMathString(channel, QString("M%1*2").arg(number - 1));
        }
    }
    InitScanDevices(*project);
    return project;
}

} // namespace

int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    ApplyStartUpLook(false);
    InstallToolkitStyle();
    RegisterConfigurationWindow();
    const int count = argc > 1 ? std::max(std::atoi(argv[1]), 1) : DefaultChannels;
    const std::shared_ptr<CProject> project = MakeLargeProject(count);
    CMDIClient area;
    area.resize(WindowSize);
    area.show();
    QApplication::processEvents();

    std::printf("%d channels, all columns\n", count);
    ConfigFrame* frame = nullptr;
    Measure("open (target 1000)", 1, [&](int) {
        frame = static_cast<ConfigFrame*>(
            TheWindowRegistry().Open({.kind = WindowKind::Configuration, .project = project}));
    });
    ConfigView& view = frame->Configuration();
    QScrollBar& rows = *view.Grid().verticalScrollBar();
    QScrollBar& columns = view.Grid().ColumnScrollBar();
    Measure("scroll one row", ScrollSteps, [&](int step) { rows.setValue(step + 1); });
    Measure("scroll jump", ScrollSteps, [&](int step) { rows.setValue(step * (count / ScrollSteps)); });
    Measure("scroll one column", ScrollSteps, [&](int step) { columns.setValue(columns.minimum() + 1 - step % 2); });
    Measure("search without a hit", 1, [&](int) { ChannelSearch().Find(view.Session(), "*nothing*"); });
    Measure("insert 999 at the top", 1, [&](int) {
        view.Edit([](ConfigSession& session) { InsertChannels(session, InsertPosition::Top, {.count = 999}); });
    });
    Measure("close", 1, [&](int) { frame->CloseFrame(); });
}
