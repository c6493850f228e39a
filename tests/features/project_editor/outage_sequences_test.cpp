// Seeded random sequences of drives that vanish and return under a recording, against a list of what was measured.

#include "common/format.h"
#include "engine/settings/program/settings.h"
#include "support/recording_plant.h"

#include <QDir>

#include <random>

namespace {

struct Row {
    TimeValue time = 0;
    double fast = 0;
    double slow = 0;

    bool operator==(const Row&) const = default;
};
using Rows = std::vector<Row>;

testing::AssertionResult HaveSameScans(const Rows& found, const Rows& expected)
{
    const auto describe = [](const Rows& rows, Rows::const_iterator row) {
        return row == rows.end() ? QString("none") : Format("%.1f: %g, %g", row->time, row->fast, row->slow);
    };
    const auto [a, b] = std::ranges::mismatch(found, expected);
    if (a == found.end() && b == expected.end())
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << Format("scan %d is %s, not %s", static_cast<int>(a - found.begin()),
                                                 describe(found, a), describe(expected, b))
                                              .toStdString();
}

using Variant = std::tuple<SaveMode, AutoFileMode, int>;

/// The project lies in "home" and goes to "alt" while that is away. Its second copy is in "first" or "second".
class OutageSequences : public RecordingPlant, public testing::WithParamInterface<Variant> {
protected:
    OutageSequences()
    {
        if (std::get<SaveMode>(GetParam()) == SaveMode::ChangedValues)
            UseChangedValues(*project);
        project->settings.autoFile.mode = std::get<AutoFileMode>(GetParam());
        project->settings.autoFile.standardPeriod = AutoFilePeriod::Hourly;
        project->settings.autoFile.restart = AutoFileRestart::CreateNewFile;
        for (const char* folder : {"home", "first", "second", "alt"})
            QDir().mkpath(TestPath(folder));
        ChangeSettings([](BaseConfigInfo& settings) {
            settings.folders.useAlternativeSaving = true;
            settings.folders.alternativeSaving = TestPath("alt");
        });
        EXPECT_TRUE(TheSaveManager().TestAlternativeDirectory());
        SetProjectPath(*project, TestPath("home/Plant.pro"));
        MakeDataFileName(*project);
        project->settings.secondCopy = {true, TestPath("first")};
        EXPECT_TRUE(SaveConfiguration(*project));
    }

    /// Not a distribution of the library: those differ from one to the next.
    int Pick(int count) { return static_cast<int>(m_random() % count); }

    void SetInputs()
    {
        m_slow += Pick(8) == 0;
        meter.SetValues({static_cast<float>(++m_fast), static_cast<float>(m_slow)});
    }
    void NoteScan()
    {
        m_rows.push_back({project->run.scanTime, static_cast<double>(m_fast), static_cast<double>(m_slow)});
    }
    void Record(int scans)
    {
        for (int scan = 0; scan < scans; ++scan) {
            SetInputs();
            Scan(1);
            NoteScan();
        }
    }
    void Begin()
    {
        SetInputs();
        Start();
        NoteScan();
    }

    // The operations

    static void Toggle(const char* folder, bool& isAway)
    {
        const QString there = TestPath(folder);
        const QString gone = there + "-away";
        ASSERT_TRUE(QDir().rename(isAway ? gone : there, isAway ? there : gone));
        isAway = !isAway;
    }
    void ToggleHome() { Toggle("home", m_homeAway); }
    void ToggleCopy() { Toggle("first", m_copyAway); }
    /// Both drives are on it.
    void ToggleNetwork()
    {
        if (m_homeAway == m_copyAway)
            ToggleCopy();
        ToggleHome();
    }

    void Restart()
    {
        if (!QFile::exists(project->files.path))
            return;
        Stop();
        engine.Pass();
        if (Pick(2)) {
            const QString path = project->files.path; // it may have returned home
            DropProjectDocument(*project);
            project = Open(path, OpenKind::Frameless);
            AddProjectDocument(project);
        }
        engine.clock.Advance(1 + Pick(20));
        Begin();
    }

    void SetClockAhead() { engine.clock.Set(GetLocalTimeSeconds() + (Pick(2) ? 70 : 3600)); }

    // While the drive is away, the configuration cannot be stored, but applies all the same.

    void ChangeFiles()
    {
        if (project->settings.autoFile.mode == AutoFileMode::Extended)
            return project->run.jobs.Set(ProjectJob::ChangeAutoFile);
        EditSettings([](ProjectSettings& settings) {
            AutoFilePeriod& period = settings.autoFile.standardPeriod;
            period = period == AutoFilePeriod::Hourly ? AutoFilePeriod::Daily : AutoFilePeriod::Hourly;
        });
    }
    void ChangeCopy()
    {
        EditSettings([](ProjectSettings& settings) {
            QString& path = settings.secondCopy.path;
            path = TestPath(path == TestPath("first") ? "second" : "first");
        });
    }
    void InsertChannel() { InsertMathChannelAtTop(); }

    // Comparing

    static void Read(const QString& projectFile, Rows& rows)
    {
        const auto recorder = Open(projectFile);
        const int inserted = recorder->channels.Count() - 2;
        for (RecordedDataReader reader(*recorder); reader.Next();)
            rows.push_back({reader.Time(), NumberOf(reader.Value(inserted)), NumberOf(reader.Value(inserted + 1))});
    }

    /// What was recorded away from home has a second copy of its own.
    static Rows ReadCopies()
    {
        Rows rows;
        for (const char* folder : {"first", "second"}) {
            for (const QFileInfo& copy : QDir(TestPath(folder)).entryInfoList({"*.pro"}))
                Read(copy.filePath(), rows);
        }
        std::ranges::stable_sort(rows, {}, &Row::time);
        return rows;
    }

    void Play()
    {
        using Self = OutageSequences;
        static const std::pair<const char*, void (Self::*)()> Operations[] = {
            {"home", &Self::ToggleHome},        {"copy", &Self::ToggleCopy},     {"network", &Self::ToggleNetwork},
            {"restart", &Self::Restart},        {"clock", &Self::SetClockAhead}, {"files", &Self::ChangeFiles},
            {"change copy", &Self::ChangeCopy}, {"insert", &Self::InsertChannel}};
        constexpr int Steps = 12;
        std::string played;
        Begin();
        for (int step = 0; step < Steps && !HasFailure(); ++step) {
            const auto& [name, operation] = Operations[Pick(std::size(Operations))];
            SCOPED_TRACE(played += std::string(", ") + name);
            (this->*operation)();
            Record(1 + Pick(60));
        }
        SCOPED_TRACE(played);
        if (m_homeAway)
            ToggleHome();
        if (m_copyAway)
            ToggleCopy();
        Record(80);
        Stop();
        engine.Pass();

        Rows recorded;
        Read(TestPath("home/Plant.pro"), recorded);
        EXPECT_TRUE(HaveSameScans(recorded, m_rows));
        EXPECT_TRUE(HaveSameScans(ReadCopies(), m_rows)) << "in the second copies";
        EXPECT_TRUE(QDir(TestPath("alt")).isEmpty());
    }

private:
    std::mt19937 m_random{static_cast<unsigned>(std::get<int>(GetParam()))};
    Rows m_rows;
    int m_fast = 0;
    int m_slow = 0;
    bool m_homeAway = false;
    bool m_copyAway = false;
};

/// Set ZELK_SEEDS for a longer search.
int SeedCount()
{
    return std::max(qEnvironmentVariableIntValue("ZELK_SEEDS"), 3);
}

INSTANTIATE_TEST_SUITE_P(Seeds, OutageSequences,
                         testing::Combine(testing::Values(SaveMode::FixedBlocks, SaveMode::ChangedValues),
                                          testing::Values(AutoFileMode::Off, AutoFileMode::Standard,
                                                          AutoFileMode::Extended),
                                          testing::Range(0, SeedCount())));

/// These once failed.
INSTANTIATE_TEST_SUITE_P(FormerFailures, OutageSequences,
                         testing::Combine(testing::Values(SaveMode::FixedBlocks),
                                          testing::Values(AutoFileMode::Standard), testing::Values(28, 30, 35, 65)));

TEST_P(OutageSequences, LoseNoScan)
{
    Play();
}

} // namespace
