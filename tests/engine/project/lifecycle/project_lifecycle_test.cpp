#include "engine/project/lifecycle/project_lifecycle.h"

#include "common/files/folders.h"
#include "engine/acquisition/manager/manager_commands.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/math/formula_evaluator.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/saving/save_manager.h"
#include "support/qt_printers.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

namespace {

class ProjectLifecycle : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(SaveConfiguration(*MakeTestProject()));
        ChangeCurrentDirectory(TestFolder());
        project = OpenProjectDocument("Plant.pro");
        ASSERT_TRUE(project);
    }

    ScriptedPrompts prompts;
    std::shared_ptr<CProject> project;
};

TEST_F(ProjectLifecycle, AnOpenProjectIsFound)
{
    const auto hidden = MakeTestProject();
    EXPECT_EQ(FindLoadedProject(TestPath("PLANT.pro")), project);
    EXPECT_EQ(FindLoadedProject("lan", ProjectMatch::PartOfName), project);
    EXPECT_EQ(FindLoadedProject("?" + TestPath("Plant.pro")), project);
    project->edit.workingCopy = hidden;
    EXPECT_EQ(FindLoadedProject("?" + TestPath("Plant.pro")), hidden);
    EXPECT_EQ(FindProjectDocument(project->settings.guid), project);
    EXPECT_FALSE(FindProjectDocument(hidden->settings.guid));

    EXPECT_EQ(TestProjectOpen(TestPath("Other.pro"), false), ProjectOpenState::NotOpen);
    project->run.state.Set(RunState::Measuring);
    EXPECT_EQ(TestProjectOpen(TestPath("plant"), false), ProjectOpenState::Measuring);
    EXPECT_EQ(prompts.shown.size(), 1);
    EXPECT_FALSE(CanCloseFrame(*project));
}

TEST_F(ProjectLifecycle, ProjectsOfOneNameAreShownWithTheFolderThatTellsThemApart)
{
    const QStringList paths = {"/line1/data/Oven.pro", R"(D:\line2\data\OVEN.PRO)", "/line1/data/Kiln.pro",
                               "/line1/data/Kiln.baf", "/Oven.pro"};
    QStringList names;
    for (const QString& path : paths)
        names += NameAmong(paths, path);
    EXPECT_EQ(names, (QStringList{"Oven (line1)", "OVEN (line2)", "Kiln", "Kiln", "Oven (/)"}));

    EXPECT_EQ(ShownProjectName(*project), "Plant");
    QDir().mkpath(TestPath("second"));
    ASSERT_TRUE(SaveProjectFileAs(*project, TestPath("second/Plant.pro")));
    EXPECT_EQ(ShownProjectName(*OpenProjectDocument(TestPath("second/Plant.pro"))), "Plant (second)");
    EXPECT_EQ(ShownProjectName(*project), "Plant (" + QDir(TestFolder()).dirName() + ")");
    EXPECT_EQ(std::ranges::count(ManagerCommands().StartableProjects(), "Plant (second)", &ManagedProject::name), 1);
}

TEST_F(ProjectLifecycle, ACopiedFileIsRefusedButASavedCopyOpens)
{
    WriteTestFile(TestPath("Twin.pro"), ReadTestFile(TestPath("Plant.pro")));
    EXPECT_FALSE(OpenProjectDocument(TestPath("Twin.pro")));
    EXPECT_TRUE(prompts.shown.join("").startsWith("A project with the same ID is already loaded."));
    EXPECT_EQ(OpenProjects().size(), 1u);
    EXPECT_TRUE(OpenProjectDocument(TestPath("Twin.pro"), {.remoteLoad = RemoteLoad::View}));

    ASSERT_TRUE(SaveProjectFileAs(*project, TestPath("Copy.pro")));
    EXPECT_TRUE(OpenProjectDocument(TestPath("Copy.pro")));
    EXPECT_EQ(CountProjectDocuments(), 3);

    const QByteArray old = "TimeDiff: \n1\nUnit:     \nS\nChannels: \n0\nBlocklen: \n9\n#~DataMode:\n0\nChnInfo:\n";
    for (const char* name : {"Old.pro", "Older.pro"}) {
        WriteTestFile(TestPath(name), old);
        EXPECT_TRUE(OpenProjectDocument(TestPath(name))) << "has no identity";
    }
}

TEST_F(ProjectLifecycle, OpensWithoutItsFunctionFileSoThatItCanBeGivenAnother)
{
    const auto other = MakeTestProject(2, "Other");
    other->settings.functionFile = TestPath("gone.mat");
    for (Channel& channel : other->channels) {
        channel.settings.options.Set(ChannelOption::MathOn);
        ChangeMathString(channel, "F1(X1)");
    }
    ASSERT_TRUE(SaveConfiguration(*other));
    const auto opened = OpenProjectDocument(other->files.path);
    ASSERT_TRUE(opened);
    EXPECT_TRUE(prompts.shown.join("").contains("Unable to find function file."));
    EXPECT_TRUE(opened->run.condition.Has(ProjectState::MathNotReady));

    // What the instrument sent is not the result.
    RecordedChannels recorded = CopyForReading(*opened);
    recorded[1].recorded.decoded = {0, 42};
    FormulaEvaluator evaluator(*opened, {.recorded = &recorded});
    EXPECT_FALSE(IsStatusValid(evaluator.Compute(recorded[1]).status));
}

TEST_F(ProjectLifecycle, ClosingWaitsForItsUsersAndForTheMainThread)
{
    const std::weak_ptr<CProject> watched = project;
    std::thread([copy = project]() mutable { RemoveProjectDocument(copy); }).join();
    EXPECT_EQ(TheCommandQueue().Commands().front().code, MF_CMD_CLOSE_PROJECT);
    {
        const ProjectUse use(*project);
        RemoveProjectDocument(project);
        ClosePendingProjects();
        EXPECT_EQ(CountProjectDocuments(), 1);
    }
    ClosePendingProjects();
    EXPECT_TRUE(watched.expired());
}

TEST_F(ProjectLifecycle, ClosingWaitsForThermalImagesTooWithItsWindowsPainted)
{
    TheSaveManager().Start();
    std::promise<void> held;
    const std::jthread slowDisk([&] {
        const SaveHold hold(*project);
        held.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
    });
    held.get_future().wait();
    TheSaveManager().SaveData({.kind = SaveKind::ThermalImages,
                               .path = TestPath("Plant.IRDX"),
                               .data = "image",
                               .flags = SaveFlag::Rewrite,
                               .project = project.get()});
    RemoveProjectDocument(project);
    EXPECT_GT(prompts.paintCount, 3);
    TheSaveManager().FlushAndStop();
    EXPECT_EQ(ReadTestFile(TestPath("Plant.IRDX")), "image");
}

TEST_F(ProjectLifecycle, TitlesAndQuestions)
{
    project->run.state.Set(RunState::Measuring);
    project->run.triggerState = TriggerState::WaitingForStart;
    EXPECT_EQ(FormatFrameTitle(project.get(), {.windowKind = Text{0, "Solo"}, .extra = "Oven", .bracket = "2"}),
              "Plant  Oven  (Waiting for start trigger...): Solo (Waiting) [2]");

    SetTestAlarm(project->channels[1], 2, ALARM_TYPE_H, "1");
    WarnUnacknowledgedAlarms(*project);
    project->channels[1].run.levels[2].ackState = AckState::Unacknowledged;
    WarnUnacknowledgedAlarms(*project);
    EXPECT_EQ(prompts.shown, QStringList{"At least one alarm is not yet acknowledged <Plant>!"});

    project->settings.autoFile.mode = AutoFileMode::Standard;
    project->recorded.totalRange = {10, 90};
    EXPECT_FALSE(SelectAutoFilesToScan(*project).value().allFiles);
    project->autoFiles.list.resize(2);
    prompts.answers = {REQ_YES, REQ_CANCEL};
    EXPECT_EQ(SelectAutoFilesToScan(*project).value().range.last, 90);
    EXPECT_FALSE(SelectAutoFilesToScan(*project));
}

} // namespace
