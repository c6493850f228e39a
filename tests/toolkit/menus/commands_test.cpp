#include "common/strings/language.h"
#include "toolkit/dialogs/x_dialog.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/main_menu.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/style/icons.h"

#include <QLineEdit>
#include <QMainWindow>
#include <QTest>
#include <QTimer>
#include <QToolBar>

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr CommandId Start = 33069;
constexpr CommandId Template = 33326;
constexpr CommandId Lists = 33342;

QStringList Texts(const QWidget& menu)
{
    QStringList texts;
    for (const QAction* action : menu.actions())
        texts << action->text();
    return texts;
}

void DefineMenus()
{
    const MenuPath extras{TopMenu::Project, {"E&xtras"}};
    TheCommandRegistry().Define({Start, "&Start...", MenuPath{TopMenu::DataAcquisition}});
    TheCommandRegistry().Define({Template, "Save project as template...", extras});
    TheCommandRegistry().Define({Lists, "Manage project lists...", extras});
    TheCommandRegistry().Define({1, "New session", MenuPath{TopMenu::BatchManager}});
}

} // namespace

TEST(Commands, EveryRoadAsksTheRuleAtThatMoment)
{
    CommandRegistry& commands = TheCommandRegistry();
    bool allowed = true;
    int runs = 0;
    commands.Define(
        {Start, "Start", MenuPath{TopMenu::Project}, {}, {Qt::Key_F5}}, [&] { ++runs; }, [&] { return allowed; });
    QMainWindow window;
    QToolBar* tools = window.addToolBar("tools");
    tools->addAction(commands.Action(Start));
    commands.AttachTo(window);
    QMenu popup;
    FillPopupMenu(popup, {{Start}});
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));

    const std::function<void()> roads[] = {
        [&] { commands.Execute(Start); },
        [&] { popup.actions().front()->trigger(); },
        [&] { QTest::mouseClick(tools->widgetForAction(commands.Action(Start)), Qt::LeftButton); },
        [&] { QTest::keyClick(&window, Qt::Key_F5); },
    };
    for (const auto& road : roads) {
        runs = 0;
        allowed = true;
        commands.UpdateToolBarStates();
        road();
        allowed = false; // The actions still look enabled.
        road();
        EXPECT_EQ(runs, 1);
    }

    commands.UpdateToolBarStates();
    EXPECT_FALSE(commands.Action(Start)->isEnabled());
    allowed = true; // And now the action still looks disabled.
    QTest::keyClick(&window, Qt::Key_F5);
    EXPECT_EQ(runs, 2);
}

TEST(Commands, TheActiveWindowComesFirstAndNoHandlerMeansDisabled)
{
    CommandRegistry& commands = TheCommandRegistry();
    QString ran;
    bool allowed = true;
    commands.Define({Start, "Start"}, {}, [&] { return CommandState(allowed, true); });
    EXPECT_FALSE(commands.Execute(Start));
    commands.Application().Handle(Start, [&] { ran += "application "; });

    auto window = std::make_unique<CommandSet>();
    window->Handle(Start, [&] {
        window.reset();
        ran += "window ";
    });
    commands.SetActiveSet(window.get());
    QObject owner;
    QAction* alias = commands.CreateAlias(Start, {}, &owner, window.get());

    allowed = false;
    EXPECT_FALSE(commands.Execute(Start));
    allowed = true;
    commands.Execute(Start);
    alias->trigger();
    commands.Action(Start)->trigger();
    commands.Action(Start)->trigger();
    EXPECT_EQ(ran, "window application application ");
    EXPECT_TRUE(commands.Action(Start)->isChecked());
}

TEST(Commands, FurtherActionsFollowANewDefinition)
{
    CommandRegistry& commands = TheCommandRegistry();
    commands.Define({Start, "Start"});
    QObject owner;
    const QAction& alias = *commands.CreateAlias(Start, "&Run script 1", &owner);
    EXPECT_EQ(alias.toolTip(), "Run script 1");
    commands.Define({.id = Start, .caption = "Start", .icon = LoadIcon(Icon::Print), .toolTip = "Pump"});
    EXPECT_EQ(alias.text() + alias.toolTip(), "&Run script 1Pump");
    EXPECT_EQ(alias.icon().cacheKey(), commands.Action(Start)->icon().cacheKey());
}

TEST(Commands, HelpInADialogIsThatOfTheWindowUnlessTheApplicationOpenedIt)
{
    CommandRegistry& commands = TheCommandRegistry();
    const auto askForHelp = [] {
        XDialog dialog;
        QTest::keyClick(&dialog, Qt::Key_F1);
    };
    int windowHelps = 0;
    CommandSet window;
    window.Handle(Cmd::Help, [&] { ++windowHelps; });
    window.Handle(Lists, askForHelp);
    commands.SetActiveSet(&window);
    commands.Define({.id = Start, .helpTopic = 999'999}, askForHelp); // has no text, and so opens nothing

    commands.Execute(Start);
    EXPECT_EQ(windowHelps, 0);
    commands.Execute(Lists);
    askForHelp();
    EXPECT_EQ(windowHelps, 2);

    QMainWindow frame;
    commands.AttachTo(frame);
    auto* bar = new QLineEdit;
    frame.setCentralWidget(bar);
    bar->setFocus();
    askForHelp();
    EXPECT_EQ(windowHelps, 2);
    commands.Execute(Lists);
    EXPECT_EQ(windowHelps, 3);
}

TEST(MainMenu, ListsThePresentCommandsAndTheActiveWindowsOptions)
{
    DefineMenus();
    MainMenu menu;
    menu.SetPopupPresent(TopMenu::BatchManager, false);
    menu.SetCommandPresent(Template, false);
    menu.Rebuild();
    EXPECT_THAT(Texts(*menu.Popup(TopMenu::Project)->actions().front()->menu()),
                ElementsAre("Manage project lists..."));

    CommandSet window;
    window.optionsMenu = {{Start, "Own caption"}};
    TheCommandRegistry().SetActiveSet(&window);
    menu.Rebuild();
    EXPECT_THAT(Texts(menu), ElementsAre("&Project", "D&ata acquisition", "&Options"));
    EXPECT_THAT(Texts(*menu.OptionsMenu()), ElementsAre("Own caption"));
    TheCommandRegistry().SetActiveSet(nullptr);
    EXPECT_THAT(Texts(menu), ElementsAre("&Project", "D&ata acquisition"));
}

TEST(MainMenu, AMenuOutlivesItsCommandAlsoWhenItIsReplacedUnderADialog)
{
    DefineMenus();
    MainMenu menu;
    CommandSet window;
    window.optionsMenu = {{Start}};
    QPointer<QMenu> popup;
    int runs = 0;
    window.Handle(Start, [&] {
        QEventLoop dialog;
        QTimer::singleShot(0, [&] {
            TheCommandRegistry().SetActiveSet(nullptr);
            menu.Rebuild();
            QTimer::singleShot(0, &dialog, &QEventLoop::quit);
        });
        dialog.exec();
        EXPECT_TRUE(popup);
        ++runs;
    });
    for (const bool fromOptions : {true, false}) {
        TheCommandRegistry().SetActiveSet(&window);
        menu.Rebuild();
        popup = fromOptions ? menu.OptionsMenu() : menu.Popup(TopMenu::DataAcquisition);
        TheCommandRegistry().UpdateStates(popup->actions());
        popup->actions().front()->trigger();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        EXPECT_FALSE(popup);
    }
    EXPECT_EQ(runs, 2);
}

TEST(MainMenu, TakesTheTextsOfTheLanguageFile)
{
    ASSERT_TRUE(LoadLanguageReplacements("#~ZELK Language Replacement File\nVersion:\n1\n#~Mainmenu:\n1@@&Projekt\n"
                                         "#~Submenus:\n1@@Extras@@Werkzeuge\n"
                                         "1@@Tools/x~EXTRAS/Save project as &template...@@Vorlage\n"
                                         "1@@33342@@Listen\n1@@33069@@Los\n",
                                         MainMenuTextIds()));
    DefineMenus();
    MainMenu menu;
    menu.SetPopupPresent(TopMenu::BatchManager, false);
    menu.Rebuild();
    menu.Rebuild();
    EXPECT_THAT(Texts(menu), ElementsAre("&Projekt", "D&ata acquisition"));
    EXPECT_THAT(Texts(*menu.Popup(TopMenu::Project)), ElementsAre("Werkzeuge"));
    EXPECT_THAT(Texts(*menu.Popup(TopMenu::Project)->actions().front()->menu()), ElementsAre("Vorlage", "Listen"));
    // An entry counts only below its own top-level item, but in every context menu.
    EXPECT_THAT(Texts(*menu.Popup(TopMenu::DataAcquisition)), ElementsAre("&Start..."));
    EXPECT_THAT(Texts(*LoadTitledPopupMenu({{Start}}, "Title")), ElementsAre("", "Los"));
}
