#include "common/format.h"
#include "common/system/registry.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/bars/custom_tool_bar.h"
#include "toolkit/bars/customize_tool_bar_dialog.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/bars/user_tool_bar.h"
#include "toolkit/bars/x_status_bar.h"
#include "toolkit/menus/command_registry.h"

#include <QMainWindow>
#include <QTest>

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(StatusBar, PanesShowTheLookOfTheirStateAndReportClicks)
{
    XStatusBar bar;
    bar.SetIndicators({{}, {1, "     "}, {2, "_____"}});
    bar.resize(400, 22);
    const QPoint inPane = bar.GetItemRect(1).center();
    bar.SetPaneBkColor(1, Qt::green, Qt::red);
    EXPECT_EQ(bar.grab().toImage().pixelColor(inPane), Qt::green);
    bar.EnablePane(1, false);
    EXPECT_EQ(bar.grab().toImage().pixelColor(inPane), Qt::red);

    int clicked = -1;
    bar.onMouse = [&](int pane, const QMouseEvent&) { clicked = pane; };
    QTest::mouseClick(&bar, Qt::LeftButton, {}, inPane);
    EXPECT_EQ(clicked, 1);
    EXPECT_EQ(bar.HitTest({399, 10}), -1);
    EXPECT_THROW(bar.GetPane(3), std::out_of_range);
}

TEST(StatusBar, RestoringAPaneGivesItsFirstCopyWithoutAProgressControl)
{
    XStatusBar bar;
    bar.SetIndicators({{}});
    for (const char* text : {"first", "second"}) {
        bar.SetPaneTexts(0, text, {});
        bar.SavePane(0);
    }
    bar.SetPaneType(0, XPANE_PROGRESS);
    bar.SetPaneProgressPos(0, 30);
    EXPECT_EQ(bar.SetPaneProgressPos(0, 40), 30);
    bar.RestorePane(0);
    EXPECT_EQ(bar.GetPane(0).enabled.string, "first");
    EXPECT_EQ(bar.SetPaneProgressPos(0, 50), -1);
}

TEST(DragTabs, ADropMovesTheWholeTabAndThenTellsTheOwner)
{
    struct Tabs : DragTabCtrl {
        void OnTabMoved(int source, int target) override { log += Format("moved %d %d, ", source, target); }
        QString log;
    };
    struct Case {
        int source;
        int over;
        bool rightHalf;
        const char* order;
        const char* log;
    };
    const Case cases[] = {{0, 2, true, "BCA", "moved 0 3, page 2"},
                          {2, 0, false, "CAB", "moved 2 0, page 0"},
                          {1, 2, false, "ABC", "moved 1 2, page 1"}};
    for (const Case& test : cases) {
        Tabs tabs;
        tabs.dragEnabled = true;
        for (const char letter : {'A', 'B', 'C'})
            tabs.addTab(QString(60, letter));
        tabs.resize(3000, 30);
        tabs.show();
        QObject::connect(&tabs, &QTabBar::currentChanged, [&](int page) { tabs.log += Format("page %d", page); });

        const QPoint drop = tabs.tabRect(test.over).center() + QPoint(test.rightHalf ? 20 : -20, 0);
        QTest::mousePress(&tabs, Qt::LeftButton, {}, tabs.tabRect(test.source).center());
        QTest::mouseMove(&tabs, drop);
        QTest::mouseRelease(&tabs, Qt::LeftButton, {}, drop);
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(tabs.tabText(i), QString(60, test.order[i]));
        EXPECT_EQ(tabs.log, test.log);
    }
}

TEST(CustomToolBar, StartsWithTheDefaultAndKeepsTheUsersArrangement)
{
    using Dialog = CustomizeToolBarDialog;
    const QString group = "Software\\Vostrel\\ZELK8.1";
    const std::vector<ToolBarButtonInfo> buttons{
        {33288, "Customize"}, {10, "Ten"}, {11, "Eleven"}, {12, "Not offered"}};
    QMainWindow window;
    auto* bar = new CDkToolBar(buttons, group, "CustomToolBar", &window);
    window.addToolBar(bar);
    bar->WriteDefaultState();
    bar->LoadToolBar({33288, 10, 11}, true);
    auto ofAnotherProgram = std::make_unique<CDkToolBar>(buttons, group, "CustomToolBar");
    ofAnotherProgram->LoadToolBar({33288, 10, 11}, true);

    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(Control<QListWidget>(dialog, Dialog::IdAvailable).count(), 3);
        // Also when the separator is the first to be measured, there is room for the others' pictures.
        const auto& current = Control<QListWidget>(dialog, Dialog::IdCurrent);
        EXPECT_GE(current.visualItemRect(current.item(0)).height(),
                  current.style()->pixelMetric(QStyle::PM_SmallIconSize));
        Click(dialog, Dialog::IdRemove);
        Click(dialog, Dialog::IdReset);
        Choose(dialog, Dialog::IdAvailable, "Eleven");
        Click(dialog, Dialog::IdAdd);
        Click(dialog, Dialog::IdMoveUp);
        Click(dialog, IdOk);
    });
    bar->OnCustomize();
    QCoreApplication::sendPostedEvents(bar, QEvent::MetaCall);
    EXPECT_EQ(window.toolBarArea(bar), Qt::LeftToolBarArea);

    // A service may have run since before the change.
    ofAnotherProgram.reset();
    CDkToolBar next(buttons, group, "CustomToolBar");
    next.LoadToolBar({33288, 10, 11}, true);
    EXPECT_THAT(next.Arrangement(), ElementsAre(33288, 11, CDkToolBar::Separator));
}

TEST(CustomToolBar, ADoubleClickObeysTheRuleOfTheCommand)
{
    UserToolBar bar;
    bool allowed = false;
    TheCommandRegistry().Application().Handle(
        CDkToolBar::CustomizeCommand, [] {}, [&allowed] { return allowed; });
    DialogDriver user;
    user.OnDialog([&allowed](QWidget& dialog) {
        EXPECT_TRUE(allowed);
        Click(dialog, IdOk);
    });
    QTest::mouseDClick(&bar, Qt::LeftButton);
    allowed = true;
    QTest::mouseDClick(&bar, Qt::LeftButton);
}

TEST(CustomToolBar, TheUserToolBarBeginsWithItsCustomizeButton)
{
    const UserToolBar bar;
    EXPECT_EQ(ReadRegistryValue("Software\\Vostrel\\ZELK8.1", "CustomToolBar"),
              QByteArray::fromHex("08820000FFFFFFFF"));
    EXPECT_EQ(bar.actions().front()->text(), "Customize toolbar");
    EXPECT_EQ(bar.OfferedButtons().size(), 76U);
}
