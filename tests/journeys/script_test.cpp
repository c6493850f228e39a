#include "app/core/main_window.h"
#include "engine/acquisition/manager/da_manager.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/scripting/script_languages.h"
#include "features/scripting/ui/scripting_feature.h"
#include "features/scripting/ui/window_methods.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/ui/window/graph_view.h"
#include "support/child_process.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "support/ui/script_steps.h"
#include "toolkit/dialogs/busy_dialogs.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QTest>

TEST(ScriptJourney, TheServiceRunsTheExamplesScriptAndEndsAlthoughThatNeverDoes)
{
    const QString script = WriteScript(
        "start.js", "var f = new ActiveXObject('Scripting.FileSystemObject');\n"
                    "while (GetOnlineTotalSampleCount() < 2) Pause(10, 0);\n"
                    "f.CreateTextFile(GetWorkDirectory() + '\\\\out.txt').Write(GetScriptType() + GetChannelTag(11));\n"
                    "for (;;) {}");
    const ExampleFolder example("0.01", {"--script", script});
    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    EXPECT_TRUE(Eventually([&] { return ReadTestFile(example.Path("out.txt")) == "2Sum"; }));
    EXPECT_EQ(service.Terminate(), 0);
    EXPECT_EQ(example.Recorded().fault, "");
}

TEST(ScriptJourney, ScriptsReachTheOpenWindows)
{
    const RunningProgram program;
    ScriptedPrompts user;
    ASSERT_TRUE(
        QTest::qWaitFor([] { return ScriptAnswer("SetReturnString GetChannelAlarmStatus(1, 1)") == "1"; }, 60000));
    EXPECT_EQ(
        ScriptAnswer(
            "AckChannelAlarm 0, 0, 0, \"\", 0 : SetReturnString IsEmpty(GetAlarmField(4)) & GetCursorDataStatus(3, 1)"),
        "True4");

    ASSERT_TRUE(Connected<MainWindow>().OpenConfigurationView(*program.project));
    auto* view = dynamic_cast<ConfigView*>(FindViews(program.project.get(), WindowKind::Configuration).at(0));
    ConfigSession& session = view->Session();
    EXPECT_EQ(ScriptAnswer("SetChannelTag 2, \"New\" : SetChannelMathFormula 11, \"x3\" : PCSelectChannels \"2-3\", 0\n"
                           "SetReturnString GetChannelTag(2) & GetChannelMathFormula(11) & SaveProjectConfiguration"),
              "NewX1+X20");
    EXPECT_EQ(session.Channels()[1].settings.tag, "New");
    EXPECT_EQ(session.Channels()[10].settings.formula, "X3");
    EXPECT_EQ(session.MarkedChannels().size(), 2u);
    ScriptAnswer("SetSampleRate 5, 0");
    EXPECT_EQ(TextOf(*view, ConfigView::IdSampleRate), "5.000") << "what it shows will be saved";
    const QString add = "SetReturnString PCAddChannels(2, " + QString::number(static_cast<int>(MathDeviceType)) +
                        ", 1, \"\", 0) & GetProjectChannelCount";
    EXPECT_EQ(ScriptAnswer(add), "012");
    EXPECT_EQ(
        ScriptAnswer(add, {.kind = ScriptKindOf(ScriptEvent::ProjectConfiguration), .project = session.editProject}),
        "114");

    TheScriptingFeature().OpenRequestWindow({.buttons = {"Go", ""}}, WriteScript("back.zbs", "I1 = GetScriptType"));
    TheScriptingFeature().RequestWindow()->findChild<QAbstractButton*>(QString::number(XReqDialog::IdFirst))->click();
    EXPECT_TRUE(QTest::qWaitFor([] { return ScriptAnswer("SetReturnString I1") == "246"; }, 60000));
    ScriptAnswer("Fail");
    EXPECT_EQ(TheScriptingFeature().RequestWindow(), nullptr);
}

TEST(ScriptJourney, NobodyStartsAMeasurementAgainWhileItsScriptPreparesIt)
{
    const RunningProgram program;
    CProject& project = *program.project;
    TheDAManager().RemoveProject(project);
    project.settings.automation.scripts[ScriptEvent::DaqPreparation] = {
        .enabled = true, .file = WriteScript("prepare.zbs", "Do : Loop")};
    TheScriptLanguages().SetPatience(std::chrono::milliseconds(0));
    QTimer user;
    user.callOnTimeout([&user] {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (dynamic_cast<XBusyDialog*>(window) && window->isVisible()) {
                user.stop();
                EXPECT_FALSE(IsEnabled(Cmd::Start));
                Click(*window, IdCancel);
            }
        }
    });
    user.start(10);
    EXPECT_EQ(TheDAManager().Start({.project = &project}), StartResult::Started);
    EXPECT_FALSE(user.isActive());
    EXPECT_TRUE(QTest::qWaitFor([] { return IsEnabled(Cmd::Stop); }));
}

TEST(ScriptJourney, AScriptBuildsDialogsAndReadsTheAnswers)
{
    enum {
        Edit = 8192,
        Selection = 16384,
        CheckBox = 20480
    };
    const QString build = R"(
        DialogAddGroupBox d, 8, 4, 384, 176, "Sample", &H1000
        DialogAddText d, "Lot number:", 20, 30, 100, 18, 0
        e = DialogAddEdit(d, 130, 26, 120, 22, 1)
        t = DialogAddDateTime(d, #2024-05-01 10:30#, 130, 56, 120, 22, 0)
        DialogAddDateTime d, #2024-05-01 10:30#, 260, 56, 120, 22, 2
        s = DialogAddSelection(d, 130, 86, 120, 200, 0)
        For Each item In Array("Rye", "Wheat", "Spelt") : DialogAddSelectionString d, s, item : Next
        c = DialogAddCheckBox(d, 20, 118, 200, 20, "Released", 0)
        a = DialogAddRadioButton(d, 20, 146, 100, 20, "Day", 3)
        b = DialogAddRadioButton(d, 130, 146, 100, 20, "Night", 0)
        DialogDependency d, s, e, 1, 1, 0 : DialogDependency d, s, e, 3, 1, 0
        DialogDependency d, e, c, 1, 2, 0 : DialogDependencyText d, e, b, "12", 3, 0
    )";
    const RunningProgram program;
    DialogDriver user;
    user.OnDialog([&](QWidget& dialog) {
        EXPECT_FALSE(program.Frame().isEnabled());
        EXPECT_FALSE(Control(dialog, CheckBox).isEnabled());
        Choose(dialog, Selection, "Wheat");
        EXPECT_FALSE(Control(dialog, Edit).isVisible());
        Choose(dialog, Selection, "Spelt");
        Type(dialog, Edit, "1x2");
        Click(dialog, CheckBox);
        Press(dialog, Qt::Key_Return);
    });
    EXPECT_EQ(ScriptAnswer("d = DialogCreate(\"Bakery\", 400, 230, 0)" + build + R"(
        SetReturnString Join(Array(DialogRun(d), DialogGetEditText(d, e), ToolsFormatTime(DialogGetDate(d, t), "$D.$M $H:$I", 0), _
            DialogGetSelection(d, s), DialogGetSelectionText(d, s), DialogGetCheckStatus(d, c), DialogGetRadioStatus(d, a), _
            DialogGetRadioStatus(d, b), DialogGetCheckStatus(d, b), DialogGetEditText(9, e)), "|")
        DialogRemove d)"),
              "1|12|01.05 10:30|3|Spelt|1|0|1|0|");
    EXPECT_TRUE(program.Frame().isEnabled());
    EXPECT_EQ(ScriptAnswer("d = DialogCreate(\"Forgotten\", 0, 0, 0) : SetReturnString d"), "1");
    EXPECT_TRUE(program.Frame().isEnabled());
    ScriptAnswer("DialogRemove 1");

    const QString end =
        WriteScript("end.zbs", "SetGlobalVariable \"end\", GetScriptData & DialogGetEditText(I1, 8192) & BatchGetName");
    EXPECT_EQ(ScriptAnswer(
                  "BatchSetName \"B\" : DialogCreate \"\", 0, 0, 1 : d = DialogCreate(\"Later\", 400, 230, 1)" + build +
                  "DialogRemove 1 : I1 = d : DialogSetEditText d, e, \"5\" : DialogSetEndScript d, \"" + end +
                  "\", \"x\", \"\", 0\n"
                  "SetReturnString DialogRun(d) & DialogCreate(\"\", 0, 0, 1) : BatchSetName \"other\""),
              "13");
    QWidget& modeless = *TheScriptingFeature().dialogs.Find(2);
    Type(modeless, Edit, "6");
    Press(modeless, Qt::Key_Return);
    EXPECT_TRUE(modeless.isVisible() && program.Frame().isEnabled());
    Click(modeless, IdCancel);
    EXPECT_TRUE(QTest::qWaitFor(
        [] { return ScriptAnswer("SetReturnString GetGlobalVariable(\"end\")") == "0,0,0\nx5B"; }, 60000));
}

TEST(ScriptJourney, AScriptOpensATrendOfTheChannelsThatItNames)
{
    const RunningProgram program;
    const auto hasData = [&] {
        program.project->run.jobs.Set(ProjectJob::SaveNow);
        return program.example.Recorded().blocks.size() > 5;
    };
    ASSERT_TRUE(QTest::qWaitFor(hasData, 60000));
    EXPECT_EQ(
        ScriptAnswer("SetOnlineDefaultTimeSpan 30, 0, 1 : SetReturnString ShowOfflineTrend(0, 0, \"1,2#3\", \"\", 0) & "
                     "SetOfflineDefaultTimeSpan(1, 3, 0) : RedrawTrend \"\", 0"),
        "10");
    const auto* trend = dynamic_cast<GraphView*>(FindViews(program.project.get(), WindowKind::Graph).at(0));
    EXPECT_EQ(trend->State().screenCount, 2);
    EXPECT_THAT(BitsToIntList(trend->State().screens[1].channelBits, 12), testing::ElementsAre(2));
    const auto& axes = trend->State().screens[1].chart.axisSlots;
    ASSERT_TRUE(QTest::qWaitFor([&] { return !axes.empty(); }));
    EXPECT_EQ(axes.front()->channelNumber, 3);
}

TEST(ScriptJourney, RecordedDataIsExportedAndReadAtTheCursorsAndInTheChannelTrees)
{
    const RunningProgram program;
    program.project->settings.analyses.emplace_back(ResourceAnalysisInfo{.name = "Gas"});
    ASSERT_TRUE(QTest::qWaitFor(
        [&] {
            program.project->run.jobs.Set(ProjectJob::SaveNow);
            return program.example.Recorded().blocks.size() > 20;
        },
        60000));
    EXPECT_EQ(ScriptAnswer(
                  "f = GetWorkDirectory & \"out.csv\" : SetReturnString Export2(f, 0, 0, \"\", \"2\" & vbLf & \"5\") & "
                  "CreateObject(\"Scripting.FileSystemObject\").OpenTextFile(f).ReadLine"),
              "1\"Channel number\"\t\"\"\t\"2\"");
    EXPECT_THAT(ScriptAnswer("SetReturnString GetRAField(\"emo\", 0)(0) & IsEmpty(GetAlarmHistory(0, 0, \"\", 0))")
                    .toStdString(),
                testing::MatchesRegex("Gas\n2\n([0-9. :]+\n){3}False"));

    ASSERT_EQ(
        ScriptAnswer("GMAddChannels \"\\Oven\", \"1-3\" : SetReturnString ShowOfflineTrend(0, 0, \"1,2#3\", \"\", 0)"),
        "1");
    auto* trend = dynamic_cast<GraphView*>(FindViews(program.project.get(), WindowKind::Graph).at(0));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !trend->IsRedrawing(); }, 60000));
    EXPECT_EQ(ScriptAnswer("SetReturnString Join(GMGetActiveChannels(0)) & IsEmpty(GMGetActiveChannels(1))"),
              "1 2 -1 3True");
    ASSERT_TRUE(SwitchCursorOn(trend->State(), 1, 3));
    EXPECT_EQ(
        ScriptAnswer(
            "SetReturnString GetCursorDataCount(1) & GetCursorDataCount(2) & GetCursorChannel(2) & "
            "(GetCursorData(2, 3) = GetCursorData(2, 1)) & GetCursorDataStatus(2, 13) & (GetCursorTime(2) > Now - 1)"),
        "0123False4True");
}

TEST(ScriptJourney, RequestsAreAnsweredOnceAndBadNumbersDoNoHarm)
{
    const RunningProgram program;
    ScriptedPrompts user;
    user.answers = {REQ_ALTERNATIVE};
    EXPECT_EQ(
        ScriptAnswer(
            R"(OpenRequestWindow "", "Wait", "Stop", "", "" : SetReturnString MessageRequest("", "?", "A", "B", "C", 0))"),
        "2");
    EXPECT_EQ(user.requests.at(0).caption, "ZELK Message");
    Click(*TheScriptingFeature().RequestWindow(), IdOk);
    EXPECT_EQ(ScriptAnswer("SetReturnString GetRequestStatus & GetRequestStatus"), "10");

    // Dialog 1 exists for some of the calls.
    QString calls = "DialogCreate \"\", 0, 0, 1\n";
    for (const ScriptMethods table : {script::DialogMethods(), script::TrendMethods()}) {
        for (const ScriptMethod& method : table) {
            const QString name = method.name;
            for (const char* number : {"0", "-1", "99999"}) {
                if (name != "DialogRemove" && name != "ShowOfflineTrend")
                    calls += name + " 1" + QString(", %1").arg(number).repeated(method.argumentCount - 1) + '\n';
            }
        }
    }
    EXPECT_EQ(ScriptAnswer(calls + "SetReturnString DialogRun(77) & UCClear(1, 0) & GetTripLineValue(1)"), "000");
}
