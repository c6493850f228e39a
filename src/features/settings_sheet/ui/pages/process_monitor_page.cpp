#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "common/format.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/settings/program/settings.h"
#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"
#include "toolkit/paint/qt_geometry.h"
#include "workbench/main/docking_bars.h"

namespace {

enum : int {
    IdFullScreen = 3808,
    IdDocked = 4280,
    IdSize = 4243,
    IdTop = 3802,
    IdBottom = 3805,
    IdLeft = 3803,
    IdRight = 3804,
    IdBackground = 3205,
    IdWithMeasurement = 2971,
    IdWithProject = 3355,
    IdTogether = 4261,
    IdTabbed = 4079,
    IdGridX = 3603,
    IdGridY = 3605
};

constexpr int SmallestSize = 20;
constexpr int SizeDigits = 4;
constexpr int CoarsestGrid = 100;
constexpr int GridDigits = 3;
constexpr int NumberWidth = 6;

class ConfigPMonPage : public ConfigPage {
public:
    explicit ConfigPMonPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("PMON", sheetOutcome, text::TopicProcessMonitorSettings.id)
    {
        ProcessMonitorSettings& monitor = config.processMonitor;
        AddWindow(Body().Group("Process window settings:"), monitor);

        Form projects = Body().Group("Project handling:");
        projects.Radios("Display PMON:", monitor.opening,
                        {{IdWithMeasurement, "With START of measurement"}, {IdWithProject, "After OPENing project"}});
        projects.Radios("Project display:", monitor.tabbed,
                        {{IdTogether, "All projects together"}, {IdTabbed, "Projects selectable by tabs"}});

        Form grid = Body().Group("Editor:").Row("Grid resolution:");
        grid.Edit(IdGridX, "x:", ClampedNumber(monitor.gridX, 1, CoarsestGrid))
            .MaxLength(GridDigits)
            .Width(NumberWidth);
        grid.Edit(IdGridY, "y:", ClampedNumber(monitor.gridY, 1, CoarsestGrid))
            .MaxLength(GridDigits)
            .Width(NumberWidth);
        grid.Stretch();
        Body().Stretch();
    }

private:
    static void AddWindow(Form form, ProcessMonitorSettings& monitor)
    {
        constexpr int Docked = 1;
        const Bound<int> mode([&monitor] { return monitor.fullScreen ? 0 : Docked; },
                              [&monitor](int index) { monitor.fullScreen = index != Docked; });
        const auto modes = form.Radios(
            {}, mode, {{IdFullScreen, "Full screen mode"}, {IdDocked, "Maximum window size:"}}, Qt::Horizontal);
        form.Beside(modes)
            .Edit(IdSize, {}, ClampedNumber(monitor.maxDockedSize, SmallestSize))
            .MaxLength(SizeDigits)
            .Width(NumberWidth)
            .EnabledIf(modes->Button(Docked));
        form.Radios("Docking position:", monitor.side,
                    {{IdTop, "Top"}, {IdBottom, "Bottom"}, {IdLeft, "Left"}, {IdRight, "Right"}}, Qt::Horizontal);
        const auto colour = form.Colour(IdBackground, "Background color:", monitor.background);
        colour.OnChange([colour] {
            ChangeSettings(
                [&](BaseConfigInfo& settings) { settings.processMonitor.background = ToColor(colour->Colour()); });
        });
    }

    void OnPublish() override { Connected<DockingBars>().FollowProcessMonitorSettings(); }

    void OnCommit() override
    {
        const ProcessMonitorSettings& now = config.processMonitor;
        const ProcessMonitorSettings& old = before.processMonitor;
        if (now.fullScreen == old.fullScreen && now.maxDockedSize == old.maxDockedSize && now.side == old.side)
            return;
        const QStringList sides = DockSideNames();
        Audit(Format("(PMON) Full screen %s (%s), Window size: %d (%d), Position %s (%s)", OnOffText(now.fullScreen),
                     OnOffText(old.fullScreen), now.maxDockedSize, old.maxDockedSize,
                     sides.value(static_cast<int>(now.side)), sides.value(static_cast<int>(old.side))));
    }
};

} // namespace

void AddProcessMonitorPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigPMonPage>(sheet.outcome);
}
