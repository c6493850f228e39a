#include "acquisition/manager/da_manager.h"
#include "print/layouts/layout_dialogs.h"
#include "print/layouts/layout_format.h"
#include "project/model/interfaces/project_views.h"
#include "project/model/interfaces/window_layouts.h"
#include "project/model/open_projects.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "ui/main/window_openers.h"
#include "ui/toolkit/draw/gauges/bar_gauge.h"
#include "views/bar/bar_dialogs.h"
#include "views/bar/bar_view.h"
#include "views/live/grid_fields.h"
#include "views/numeric/num_view.h"
#include "views/solo/solo_view.h"
#include "views/text/text_view.h"

#include <QPdfWriter>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

class LiveWindows : public testing::Test {
protected:
    template <class View = XView>
    View* Find(WindowKind kind) const
    {
        return dynamic_cast<View*>(FindViewOfKind(&project, kind));
    }

    RunningProgram program;
    CProject& project = *program.project;
};

} // namespace

TEST_F(LiveWindows, TheExampleStartsWithATrendAndBarsAndAMinimisedBaseWindow)
{
    EXPECT_TRUE(Find(WindowKind::Trend));
    ASSERT_TRUE(Find(WindowKind::Bar));
    EXPECT_EQ(Find<BarView>(WindowKind::Bar)->CurrentSettings().items.size(), 12U);
    EXPECT_TRUE(Find(WindowKind::Base)->ParentFrame()->isMinimized());
}

TEST_F(LiveWindows, ClosingTheBaseWindowMinimisesItAndThenClosesAnIdleProject)
{
    ScriptedPrompts user;
    user.answers = {REQ_CONFIRMED};
    MDIFrame* base = Find(WindowKind::Base)->ParentFrame();
    ASSERT_TRUE(RunCommand(Cmd::ProjectInfo));
    EXPECT_FALSE(base->isMinimized());
    base->close();
    EXPECT_TRUE(base->isMinimized());
    base->close();
    QApplication::processEvents();
    EXPECT_FALSE(user.shown.contains("Close entire project?"));

    TheDAManager().RemoveProject(project);
    base->close();
    EXPECT_TRUE(QTest::qWaitFor([] { return ProjectDocuments().empty(); }, 30000));
}

TEST_F(LiveWindows, ASavedLayoutBringsBackPlacesAndSettingsFromItsFile)
{
    ASSERT_TRUE(RunCommand(Cmd::TextWindow));
    ASSERT_TRUE(RunCommand(TextView::ShortTags));
    EXPECT_FALSE(IsEnabled(TextView::ShortComments));
    ASSERT_TRUE(RunCommand(TextView::Lock));
    EXPECT_FALSE(IsEnabled(TextView::TagsOff));
    MDIFrame* text = Find(WindowKind::Text)->ParentFrame();
    text->Place({20, 30, 400, 200});
    const QRect place = text->geometry();
    text->showMinimized();
    ASSERT_TRUE(RunCommand(Cmd::SoloWindow));
    ASSERT_TRUE(RunCommand(SoloView::Analog));
    ASSERT_TRUE(RunCommand(SoloView::NewWindow));
    {
        DialogDriver user;
        user.OnDialog([](QWidget& dialog) {
            Type(dialog, DialogAddPWMLayout::IdName, "Night");
            Click(dialog, DialogAddPWMLayout::IdStartLayout);
            Click(dialog, IdOk);
        });
        ASSERT_TRUE(RunCommand(Cmd::SaveWindowLayout));
    }
    ASSERT_TRUE(RunCommand(Cmd::CloseAllWindows));
    Connected<WindowLayouts>().LoadWindowLayouts(project);
    ASSERT_TRUE(Connected<ProjectViews>().ShowStartWindows(project));

    EXPECT_EQ(Connected<ProjectViews>().CountViews(project), 6);
    const TextView* restored = Find<TextView>(WindowKind::Text);
    ASSERT_TRUE(restored);
    EXPECT_TRUE(restored->ParentFrame()->isMinimized());
    EXPECT_EQ(restored->ParentFrame()->RestoredGeometry(), place);
    EXPECT_EQ(restored->CurrentSettings().tags, TextColumnMode::Short);
    EXPECT_TRUE(restored->CurrentSettings().locked);
    EXPECT_TRUE(Find<SoloView>(WindowKind::Solo)->CurrentSettings().analog);
    EXPECT_EQ(Find<SoloView>(WindowKind::Solo)->CurrentSettings().channel, 1);

    ScriptedPrompts user;
    TheDAManager().RemoveProject(project);
    user.shown.clear();
    Connected<WindowLayouts>().ShowLayoutByName(&project, "Night");
    EXPECT_EQ(user.shown.filter("start the measurement first").size(), 1);
    EXPECT_EQ(Connected<ProjectViews>().CountViews(project), 1);
}

TEST_F(LiveWindows, ASavedLayoutBringsBackTheNumericWindow)
{
    ASSERT_TRUE(QTest::qWaitFor([this] { return !program.example.Data().isEmpty(); }, 30000));
    ASSERT_TRUE(QTest::qWaitFor([] { return RunCommand(Cmd::RecordedText); }, 30000));
    ASSERT_TRUE(RunCommand(NumView::RelativeTime) && RunCommand(NumView::HeaderUnit));
    MDIFrame* frame = Find(WindowKind::Numeric)->ParentFrame();
    frame->Place({20, 30, 300, 200});
    const QRect place = frame->geometry();
    {
        DialogDriver user;
        user.OnDialog([](QWidget& dialog) {
            Type(dialog, DialogAddPWMLayout::IdName, "Numbers");
            Click(dialog, IdOk);
        });
        ASSERT_TRUE(RunCommand(Cmd::SaveWindowLayout));
    }
    ASSERT_TRUE(RunCommand(Cmd::CloseAllWindows));
    Connected<WindowLayouts>().LoadWindowLayouts(project);
    Connected<WindowLayouts>().ShowLayoutByName(&project, "Numbers");

    const NumView* restored = Find<NumView>(WindowKind::Numeric);
    ASSERT_TRUE(restored);
    EXPECT_EQ(restored->ParentFrame()->geometry(), place);
    EXPECT_TRUE(restored->Table().look.relativeTime);
    EXPECT_EQ(restored->Table().look.headers.Raw(), 0x15U);
    EXPECT_FALSE(restored->Page().rows.empty());
}

TEST_F(LiveWindows, BarsGoOnAfterTheHighestChannelAndMarkOnlyLimits)
{
    ASSERT_TRUE(RunCommand(Cmd::BarWindow));
    BarView& view = *Find<BarView>(WindowKind::Bar);
    EXPECT_EQ(view.CurrentSettings().items.size(), 10U);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        Choose(dialog, CellGridFields::IdLines, "3");
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(RunCommand(BarView::ConfigureWindow));
    EXPECT_EQ(view.CurrentSettings().items.back().channel, 12);
    ASSERT_TRUE(RunCommand(BarView::Lock));
    QTest::mouseDClick(&view, Qt::LeftButton, {}, {5, 5}); // A dialog would fail the test.

    Channel channel;
    channel.settings.unit = "V";
    channel.settings.levels[0].enabled = channel.settings.levels[1].enabled = true;
    channel.settings.levels[1].type = ALARM_TYPE_DH;
    const BarGauge gauge = view.MakeGauge({}, channel, ScanChannelInfo::WithStatus(ValueStatus::NoData));
    EXPECT_EQ(gauge.valueText, "------ V");
    EXPECT_TRUE(gauge.marks[0].enabled);
    EXPECT_FALSE(gauge.marks[1].enabled);
    EXPECT_THAT((std::array{ProposeBarGrid(7), ProposeBarGrid(25), ProposeBarGrid(40), ProposeBarGrid(100)}),
                ElementsAre(CellGrid{7, 1}, CellGrid{10, 3}, CellGrid{15, 3}, CellGrid{15, 5}));
}

TEST_F(LiveWindows, TheTextWindowPrintsAndEndsATestMeasurement)
{
    ASSERT_TRUE(QTest::qWaitFor([this] { return project.run.scanCount > 1; }, 30000));
    ASSERT_TRUE(RunCommand(Cmd::TextWindow));
    QPdfWriter pages(TestPath("text.pdf"));
    EXPECT_EQ(Find<TextView>(WindowKind::Text)->PrintPages(pages), 1);
    const TextPageLayout page{.rows = 10, .blocks = 2};
    EXPECT_THAT((std::array{page.PageCount(0), page.PageCount(40), page.PageCount(41)}), ElementsAre(1, 2, 3));

    ScriptedPrompts user;
    project.run.kind.Set(RunKind::Test);
    Find(WindowKind::Text)->ParentFrame()->close();
    EXPECT_FALSE(project.IsMeasuring());
    EXPECT_FALSE(Find(WindowKind::Text));
}
