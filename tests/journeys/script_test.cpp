#include "app/core/main_window.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/scripting/script_runner.h"
#include "features/scripting/ui/scripting_feature.h"
#include "support/child_process.h"
#include "support/scripted_prompts.h"
#include "support/ui/running_program.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QTest>

namespace {

QString WriteScript(const QString& name, const QString& code)
{
    WriteTestFile(TestPath(name), code.toUtf8());
    return TestPath(name);
}

QString Answer(const QString& code, const ScriptContext& context = {})
{
    TheApp().Scripts().StartScript({.file = WriteScript("test.zbs", code), .context = context});
    TheApp().Scripts().WaitForQueuedScripts();
    return TheApp().Scripts().TakeScriptResult({});
}

} // namespace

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
    ASSERT_TRUE(QTest::qWaitFor([] { return Answer("SetReturnString GetChannelAlarmStatus(1, 1)") == "1"; }, 60000));
    EXPECT_EQ(
        Answer(
            "AckChannelAlarm 0, 0, 0, \"\", 0 : SetReturnString IsEmpty(GetAlarmField(4)) & GetCursorDataStatus(3, 1)"),
        "True4");

    ASSERT_TRUE(Connected<MainWindow>().OpenConfigurationView(*program.project));
    auto* view = dynamic_cast<ConfigView*>(FindViews(program.project.get(), WindowKind::Configuration).at(0));
    ConfigSession& session = view->Session();
    EXPECT_EQ(Answer("SetChannelTag 2, \"New\" : SetChannelMathFormula 11, \"x3\" : PCSelectChannels \"2-3\", 0\n"
                     "SetReturnString GetChannelTag(2) & GetChannelMathFormula(11) & SaveProjectConfiguration"),
              "NewX1+X20");
    EXPECT_EQ(session.Channels()[1].settings.tag, "New");
    EXPECT_EQ(session.Channels()[10].settings.formula, "X3");
    EXPECT_EQ(session.MarkedChannels().size(), 2u);
    const QString add = "SetReturnString PCAddChannels(2, " + QString::number(static_cast<int>(DeviceType::MATH)) +
                        ", 1, \"\", 0) & GetProjectChannelCount";
    EXPECT_EQ(Answer(add), "012");
    EXPECT_EQ(Answer(add, {.kind = ScriptKindOf(ScriptEvent::ProjectConfiguration), .project = session.editProject}),
              "114");

    TheScriptingFeature().OpenRequestWindow({.buttons = {"Go", ""}}, WriteScript("back.zbs", "I1 = GetScriptType"));
    TheScriptingFeature().RequestWindow()->findChild<QAbstractButton*>(QString::number(XReqDialog::IdFirst))->click();
    EXPECT_TRUE(QTest::qWaitFor([] { return Answer("SetReturnString I1") == "246"; }, 60000));
    Answer("Fail");
    EXPECT_EQ(TheScriptingFeature().RequestWindow(), nullptr);
}
