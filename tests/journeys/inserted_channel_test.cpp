// A channel is put in front of all others while a project that uses everything measures. Whatever named a channel means
// the same one afterwards: its value and its tag tell.

#include "engine/project/model/interfaces/window_layouts.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "support/scripted_prompts.h"
#include "support/ui/full_project.h"
#include "workbench/main/view_closing.h"

namespace {

class InsertedChannel : public testing::Test {
protected:
    void InsertAtTop()
    {
        ScriptedPrompts user;
        user.inputs = {"1"};
        user.answers = {REQ_ALTERNATIVE};
        ASSERT_TRUE(RunCommand(Cmd::ProjectConfiguration));
        QApplication::processEvents();
        ConfigView& view = dynamic_cast<ConfigView&>(*ActiveXView());
        Click(view, ConfigView::IdAddSeveral);
        Click(view, ConfigView::IdSave);
        ASSERT_EQ(project.channels.Count(), 6) << qPrintable(user.shown.join('\n'));
        ASSERT_TRUE(FullProject::Soon([this] { return !project.run.jobs.Has(ProjectJob::SettingsChanged); }));
    }

    /// The band lies around the value that the channel had.
    void ExpectBandOn(int number)
    {
        const auto alarms = [this] {
            std::vector<int> numbers;
            for (const Channel& channel : project.channels) {
                if (channel.run.levels[UpperBandLevel].active)
                    numbers.push_back(channel.number);
            }
            return numbers;
        };
        meter.SetHolding(0, {99, 99, 99});
        EXPECT_TRUE(FullProject::Soon([&] { return alarms() == std::vector{number}; }))
            << testing::PrintToString(alarms());
        meter.SetHolding(0, {11, 22, 33});
        EXPECT_TRUE(FullProject::Soon([&] { return alarms().empty(); }));
    }

    ModbusServer meter;
    FullProject full{meter};
    CProject& project = full.project;
};

TEST_F(InsertedChannel, EverythingFollowsItsChannel)
{
    full.Start();
    full.OpenWindows();
    Connected<WindowLayouts>().AddLayout(&project, "Shift");
    full.ExpectWindowsOn(2);
    full.ExpectProjectOn(2);
    InsertAtTop();
    ExpectBandOn(3);
    full.ExpectWindowsOn(3);
    full.ExpectProjectOn(3);

    CloseViewsIf(&project, [](WindowKind kind) { return kind != WindowKind::Base; });
    Connected<WindowLayouts>().LoadWindowLayouts(project);
    ASSERT_TRUE(Connected<WindowLayouts>().ShowLayoutByName(&project, "Shift"));
    full.ExpectWindowsOn(3);

    full.Stop();
    ASSERT_TRUE(FullProject::Soon([this] { return full.printers.documents.size() == 1; }));
    EXPECT_THAT(PdfPages(full.printers.documents[0].file).join(' ').toStdString(),
                testing::HasSubstr("003 Signal 1.2"));
}

} // namespace
