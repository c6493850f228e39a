// What a user does at the windows of the built program, and what it leaves in its files.

#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "support/ui/desk.h"
#include "support/ui/full_project.h"
#include "toolkit/dialogs/input_window.h"
#include "workbench/main/view_closing.h"

namespace {

TEST(DeskJourney, AnInsertedChannelMovesWhateverNamesTheOthers)
{
    ModbusServer meter;
    std::optional<FullProject> full(std::in_place, meter);
    full->Start();
    full->OpenWindows();
    Connected<WindowLayouts>().AddLayout(&full->project, "Shift");
    full->Stop();
    CloseProject(full->project);
    ASSERT_TRUE(FullProject::Soon([] { return ProjectDocuments().empty(); }));
    const ExampleFolder folder = full->program.example;
    full.reset();

    meter.SetHolding(0, {1}); // no alarm that would have to be acknowledged
    Desk user(folder.keyFile);
    user.Choose(Cmd::ProjectConfiguration);
    user.Click("Project configuration", ConfigView::IdAddSeveral);
    user.Type("Number of new channels", XSIDialog::IdEdit, "1");
    user.Click("Number of new channels", IdOk);
    user.Click("ZELK Message", "Top");
    user.Click("Project configuration", ConfigView::IdSave);
    user.Choose(Cmd::Stop);
    user.Click("Stop data", IdOk);
    user.Await(Cmd::Start);
    user.Choose(Cmd::Quit);
    user.Click("Quit ZELK?", IdOk);
    EXPECT_EQ(user.WaitForEnd(), 0);

    full.emplace(folder);
    ASSERT_EQ(full->project.channels.Count(), 6);
    full->ExpectProjectOn(3);
    CloseViewsIf(&full->project, [](WindowKind kind) { return kind != WindowKind::Base; });
    Connected<WindowLayouts>().LoadWindowLayouts(full->project);
    ASSERT_TRUE(Connected<WindowLayouts>().ShowLayoutByName(&full->project, "Shift"));
    full->ExpectWindowsOn(3);
    const DAFZoneInfo& band = full->project.settings.dynamicAlarmFiles.at(0).zones.at(0);
    EXPECT_TRUE(band.channels.at(2).checked && !band.channels.at(1).checked);
    full->Stop();
    ASSERT_TRUE(FullProject::Soon([&] { return full->printers.documents.size() == 1; }));
    EXPECT_THAT(PdfPages(full->printers.documents[0].file).join(' ').toStdString(),
                testing::HasSubstr("003 Signal 1.2"));
}

} // namespace
