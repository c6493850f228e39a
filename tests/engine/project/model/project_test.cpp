#include "engine/project/model/project.h"

#include "engine/project/model/open_projects.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/model/state/view_state.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_project.h"

#include <QFile>
#include <gtest/gtest.h>

#include <set>
#include <thread>

TEST(Project, NewProjectIsUnnamedEmptyAndHasItsOwnIdentity)
{
    const TestClock clock(1'700'000'000);
    const auto project = MakeProject();
    const ProjectSettings& settings = project->settings;

    EXPECT_TRUE(project->files.IsUnnamed());
    EXPECT_EQ(project->run.condition.Raw(), 0x801u);
    EXPECT_EQ(settings.autoStart.time, 1'700'000'000);
    EXPECT_EQ(settings.autoStop.time, 1'700'000'060);
    ASSERT_EQ(settings.alarms.actions.size(), 1u);
    EXPECT_FALSE(settings.guid.isNull());
    EXPECT_NE(settings.guid, MakeProject()->settings.guid);
}

TEST(Project, DefaultGridKeepsTheUserColumnsTogether)
{
    const ColumnLayout layout = DefaultColumnLayout();
    std::set<int> positions;
    for (int column = 0; column < ConfigColumnCount; ++column) {
        positions.insert(layout[column].position);
        EXPECT_EQ(layout[column].visible, column <= 17);
        EXPECT_GT(layout[column].width, 0);
    }
    EXPECT_EQ(positions.size(), 41u);
    for (int user = 0; user < UserColumnCount; ++user) {
        EXPECT_EQ(layout[static_cast<int>(ColumnOfUserColumn(user))].position, 20 + user);
        EXPECT_EQ(UserColumnIndex(ColumnOfUserColumn(user)), user);
    }
    EXPECT_FALSE(UserColumnIndex(ConfigColumn::DataMode));
}

TEST(Project, AssignedSettingsAndChannelsShareNothing)
{
    const auto original = MakeTestProject(2);
    original->settings.groups.emplace().children.emplace_back().name = "Ovens";
    const auto copy = MakeProject();
    copy->settings = original->settings;
    copy->channels = original->channels;

    copy->settings.groups->children.front().name = "Kilns";
    copy->settings.home.path = "elsewhere";
    copy->channels[1].settings.levels[0].flags.Set(ALARM_FLAG_LOG);

    EXPECT_EQ(copy->settings.guid, original->settings.guid);
    EXPECT_EQ(copy->channels[1].number, 2);
    EXPECT_EQ(original->settings.groups->children.front().name, "Ovens");
    EXPECT_TRUE(original->settings.home.path.IsEmpty());
    EXPECT_TRUE(original->channels[1].settings.levels[0].flags.IsEmpty());
}

TEST(Project, IsOpenUntilItsLastOwnerLetsGo)
{
    const auto hidden = MakeProject();
    auto document = MakeProject(OpenKind::Visible);
    const CProject* address = document.get();
    AddProjectDocument(document);
    AddProjectDocument(document);
    EXPECT_EQ(OpenProjects(), (std::vector{hidden, document}));
    EXPECT_EQ(ProjectDocuments(), std::vector{document});

    {
        const ProjectUse use(*document);
        EXPECT_EQ(document->document.useCount, 1);
        document.reset();
        DropProjectDocument(*address);
        EXPECT_TRUE(IsValidProject(address));
    }
    EXPECT_FALSE(IsValidProject(address));
    EXPECT_FALSE(IsValidProject(nullptr));
    EXPECT_EQ(OpenProjects(), std::vector{hidden});

    DecrementUseCount(*hidden);
    EXPECT_EQ(hidden->document.useCount, 0);
}

TEST(Project, ListCanBeWalkedWhileProjectsComeAndGo)
{
    std::jthread walker([](std::stop_token stop) {
        while (!stop.stop_requested()) {
            for (const auto& project : OpenProjects())
                EXPECT_TRUE(IsValidProject(project.get()));
        }
    });
    for (int round = 0; round < 200; ++round) {
        const auto project = MakeProject();
        AddProjectDocument(project);
        DropProjectDocument(*project);
    }
    walker = {};
    EXPECT_TRUE(OpenProjects().empty());
}

TEST(Project, OnlyAConnectedRemoteViewDeletesItsFile)
{
    const auto survives = [](int connection, bool workingCopy) {
        auto project = MakeTestProject(0);
        const QString path = project->files.path;
        WriteTestFile(path, "text");
        project->settings.origin = ProjectOrigin::RemoteView;
        project->remote.serverConnection = connection;
        project->edit.isWorkingCopy = workingCopy;
        project.reset();
        return QFile::exists(path);
    };
    EXPECT_FALSE(survives(0, false));
    EXPECT_TRUE(survives(0, true));
    EXPECT_TRUE(survives(-1, false));
}

TEST(Project, IsEditableWhenOwnIdleAndSaved)
{
    EXPECT_FALSE(IsEditable(*MakeProject()));

    const auto project = MakeTestProject();
    project->settings.origin = ProjectOrigin::RemoteView;
    EXPECT_TRUE(IsEditable(*project));
    project->run.state.Set(RunState::Measuring);
    EXPECT_FALSE(IsEditable(*project));
    project->run.state.Clear(RunState::Measuring);
    project->settings.storedOrigin = ProjectOrigin::BatchFile;
    EXPECT_FALSE(IsEditable(*project));
}

TEST(Project, TestAndReferenceRunsHoldOutputsBack)
{
    const auto project = MakeProject();
    EXPECT_TRUE(RunAllows(*project, TestAction::Sms));
    project->run.kind.Set(RunKind::Test);
    project->run.testActions.Set(TestAction::Email);
    EXPECT_FALSE(RunAllows(*project, TestAction::Sms));
    EXPECT_TRUE(RunAllows(*project, TestAction::Email));
    project->run.kind.Store(RunKind::Reference);
    EXPECT_FALSE(RunAllows(*project, TestAction::Email));
}

TEST(Project, RepaintsOneQueuedViewPerTick)
{
    struct View final : AttachedView {
        int repaints = 0;
        void RepaintNow() override { ++repaints; }
    } first, second, closed;
    const auto project = MakeProject();
    for (View* view : {&first, &closed, &first, &second}) {
        AddTrendView(*project, *view);
        QueueRepaint(*project, *view);
    }
    ForgetView(*project, closed);
    EXPECT_EQ(project->views.trendViews.size(), 2u);

    project->views.readingRecordedData = true;
    RepaintNextView(*project);
    EXPECT_EQ(first.repaints, 0);
    project->views.readingRecordedData = false;
    RepaintNextView(*project);
    EXPECT_EQ(std::pair(first.repaints, second.repaints), std::pair(1, 0));
    RepaintNextView(*project);
    RepaintNextView(*project);
    EXPECT_EQ(std::tuple(first.repaints, second.repaints, closed.repaints), std::tuple(1, 1, 0));
}

TEST(Project, KeepsOneConnectionPerClient)
{
    const auto project = MakeProject();
    EXPECT_FALSE(HasConnectedClients(*project));
    SetConnectInfo(*project, {.clientId = 7, .nextScan = 1});
    SetConnectInfo(*project, {.clientId = 8});
    SetConnectInfo(*project, {.clientId = 7, .nextScan = 5});
    ASSERT_EQ(project->remote.connections.size(), 2u);
    EXPECT_EQ(project->remote.connections[0].nextScan, 5);
}

TEST(Project, StoresStatisticsInTheChosenHolderForEveryChannel)
{
    const auto project = MakeTestProject(3);
    StatisticResultInfo result;
    result.channels.push_back({.mean = 4});
    StoreStatisticResult(*project, result, StatisticHolder::Second);
    EXPECT_TRUE(project->statistics.holders[0].channels.empty());
    ASSERT_EQ(project->statistics.holders[1].channels.size(), 3u);
    EXPECT_EQ(project->statistics.holders[1].channels[0].mean, 4);
}

TEST(Project, RefusesAnAutoFileWithoutTimes)
{
    ScriptedPrompts prompts;
    const auto project = MakeProject();
    AFInfo file;
    file.name = "00001";
    EXPECT_FALSE(SelectAutoFile(*project, file, true));
    file.firstTime = 5;
    file.health = AutoFileHealth::NoReadableTimes;
    EXPECT_FALSE(SelectAutoFile(*project, file, false));
    EXPECT_EQ(prompts.shown, QStringList{"Data file corrupt!"});
    file.health = AutoFileHealth::Corrupt;
    EXPECT_TRUE(SelectAutoFile(*project, file, false));
    EXPECT_EQ(project->autoFiles.selected.name, "00001");
}
