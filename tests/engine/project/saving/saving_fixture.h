#pragma once

#include "common/system/program_folders.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "support/logged_messages.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <QDir>

#include <gmock/gmock.h>

/// A save manager without its thread, a folder "home" that can vanish and a folder "alt".
class SavingFixture : public testing::Test {
protected:
    static constexpr int ScansPerRequest = 10;

    void SetUp() override
    {
        ProgramFolders folders;
        folders.work = TestFolder();
        SetProgramFolders(folders);
        QDir().mkpath(TestPath("home"));
        QDir().mkpath(TestPath("alt"));
        project->files.path = TestPath("home/Oven.pro");
        project->files.onlineDataFile = TestPath("home/Oven.dat");
        project->run.condition.Store({});
        project->layout.blockLength = 4;
        project->recording.blocks.resize(ScansPerRequest * 4);
    }

    void UseAlternativeDirectory()
    {
        ChangeSettings([](BaseConfigInfo& settings) {
            settings.folders.useAlternativeSaving = true;
            settings.folders.alternativeSaving = TestPath("alt");
        });
        ASSERT_TRUE(saver.TestAlternativeDirectory());
    }
    void HomeVanishes() { ASSERT_TRUE(QDir().rename(TestPath("home"), TestPath("away"))); }
    void HomeReturns() { ASSERT_TRUE(QDir().rename(TestPath("away"), TestPath("home"))); }

    void Save(const QString& name, const QByteArray& data, SaveFlags flags = {}, SaveKind kind = SaveKind::Other)
    {
        saver.SaveData({.kind = kind, .path = TestPath(name), .data = data, .flags = flags});
    }
    void SaveScans(const QByteArray& data)
    {
        saver.SaveData({.kind = SaveKind::ProjectData,
                        .path = project->files.onlineDataFile.Get(),
                        .data = data,
                        .project = project.get(),
                        .pendingLimit = 2 * ScansPerRequest});
    }
    /// Each attempt comes after the retry delay.
    void Attempt(int times = 1)
    {
        for (int count = 0; count < times; ++count) {
            clock.Advance(11);
            saver.Drain();
        }
    }
    static QByteArray Content(const QString& name) { return ReadTestFile(TestPath(name)); }

    TestClock clock;
    SaveManager& saver = TheSaveManager();
    std::shared_ptr<CProject> project = MakeProject();
};
