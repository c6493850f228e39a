// Seeded random sequences of all that can happen to a recording, against a list of what was measured and shown.

#include "common/format.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/dataops/autofiles/auto_file_records.h"
#include "engine/project/dataops/combining/project_combining.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/dataops/gaps/gap_import.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "support/recording_plant.h"

#include <random>

namespace {

/// The channels that the project begins with. Inserted ones come before them.
enum Column {
    Fast,
    Slow,
    Scaled,
    Integral,
    Difference,
    WindowSum,
    TimeAbove,
    Totalizer,
    ColumnCount
};
constexpr std::array Formulas{"X1*1+X2", "IN7S(X1)", "ID5S(X1)", "SD6S(X1,3,7)", "FT(X1,0,0)", "TR1_1H"};

struct Row {
    TimeValue time = 0;
    std::array<double, ColumnCount> values = {};
    QString file;
    /// Whether the functions, and the totalizer, showed what the present data and formulas give.
    bool functionsHold = true;
    bool totalizerHolds = true;
};
using Rows = std::vector<Row>;

/// Compares what no operation may change: the times, the measured values and their order.
testing::AssertionResult HaveSameScans(const Rows& found, const Rows& expected)
{
    const auto measured = [](const Row& row) { return std::tuple(row.time, row.values[Fast], row.values[Slow]); };
    const auto describe = [](const Rows& rows, Rows::const_iterator row) {
        return row == rows.end()
                   ? QString("none")
                   : Format("%.1f: %g, %g in %s", row->time, row->values[Fast], row->values[Slow], row->file);
    };
    const auto [a, b] = std::ranges::mismatch(found, expected, {}, measured, measured);
    if (a == found.end() && b == expected.end())
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << Format("scan %d is %s, not %s", static_cast<int>(a - found.begin()),
                                                 describe(found, a), describe(expected, b))
                                              .toStdString();
}

Rows ByFile(Rows rows)
{
    std::ranges::stable_sort(rows, {}, &Row::file);
    return rows;
}

using Variant = std::tuple<SaveMode, AutoFileMode, int>;

class RandomSequences : public RecordingPlant, public testing::WithParamInterface<Variant> {
protected:
    RandomSequences()
    {
        if (std::get<SaveMode>(GetParam()) == SaveMode::ChangedValues)
            UseChangedValues(*project);
        project->settings.autoFile.mode = std::get<AutoFileMode>(GetParam());
        project->settings.autoFile.standardPeriod = AutoFilePeriod::Hourly;
        project->settings.autoFile.restart = AutoFileRestart::CreateNewFile;
        for (const char* formula : Formulas)
            AddTestMathChannel(*project, formula);
    }

    /// Not a distribution of the library: those differ from one to the next.
    int Pick(int count) { return static_cast<int>(m_random() % count); }
    bool HasFiles() const { return project->settings.autoFile.IsOn(); }
    int NumberOfColumn(int column) const { return m_inserted + column + 1; }

    // Recording

    void SetInputs(ValueStatus status = ValueStatus::Valid)
    {
        m_slow += Pick(8) == 0;
        meter.SetValue(Fast, static_cast<float>(++m_fast), status);
        meter.SetValue(Slow, static_cast<float>(m_slow), status);
    }

    void NoteScan(bool measured = true)
    {
        Row row{.time = project->run.scanTime, .file = project->files.onlineDataFile};
        m_functionsHold |= project->run.fileScanCount == 1;
        row.functionsHold = m_functionsHold;
        for (int column = 0; column < ColumnCount; ++column)
            row.values[column] = Live(NumberOfColumn(column));
        EXPECT_EQ(row.values[Fast], measured ? m_fast : Missing);
        EXPECT_EQ(row.values[Slow], measured ? m_slow : Missing);
        m_rows.push_back(row);
    }

    void Record(int scans, ValueStatus status = ValueStatus::Valid)
    {
        for (int scan = 0; scan < scans; ++scan) {
            SetInputs(status);
            Scan(1);
            NoteScan(status == ValueStatus::Valid);
        }
    }

    void Begin()
    {
        SetInputs();
        Start(*project, Pick(2) ? StartOption::KeepAutoFile : StartOptions());
        NoteScan();
    }

    /// The project is closed and opened again in between.
    void WhileStopped(const std::function<void()>& work)
    {
        Stop();
        engine.Pass();
        work();
        DropProjectDocument(*project);
        project = Open(TestPath("Plant.pro"), OpenKind::Frameless);
        AddProjectDocument(project);
        engine.clock.Advance(1 + Pick(20));
        Begin();
    }

    void ForgetLiveMath()
    {
        for (Row& row : m_rows)
            row.functionsHold = row.totalizerHolds = false;
    }

    TimeRange PickRange()
    {
        const TimeValue first = m_rows[Pick(static_cast<int>(m_rows.size()))].time;
        return {first, first + Pick(25)};
    }

    static bool IsWithin(const Row& row, TimeRange range) { return row.time >= range.first && row.time <= range.last; }

    // The operations

    void Restart()
    {
        WhileStopped([] {});
    }

    void SetClock()
    {
        constexpr std::array Jumps{-3600, -40, 600, 3600};
        const int jump = Jumps[Pick(Jumps.size())];
        // Searches by time allow for a repeated hour and a minute.
        constexpr int MostSecondsBack = 3640;
        if (m_secondsBack - jump > MostSecondsBack)
            return;
        m_secondsBack += std::max(-jump, 0);
        engine.clock.Set(GetLocalTimeSeconds() + jump);
    }

    void ChangeFiles()
    {
        if (project->settings.autoFile.mode == AutoFileMode::Extended)
            return project->run.jobs.Set(ProjectJob::ChangeAutoFile);
        EXPECT_TRUE(EditSettings([](ProjectSettings& settings) {
            AutoFilePeriod& period = settings.autoFile.standardPeriod;
            period = period == AutoFilePeriod::Hourly ? AutoFilePeriod::Daily : AutoFilePeriod::Hourly;
        }));
    }

    /// Saving new formulas starts the running functions anew, which the files do not record.
    void InsertChannel()
    {
        ASSERT_TRUE(InsertMathChannelAtTop());
        ++m_inserted;
        m_functionsHold = false;
    }

    void ChangeFormula()
    {
        m_factor = 1 + Pick(5);
        ASSERT_TRUE(Edit([&](ConfigSession& session) {
            ChangeMathString(*session.Channels().Find(NumberOfColumn(Scaled)),
                             QString("X%1*%2+X%3").arg(NumberOfColumn(Fast)).arg(m_factor).arg(NumberOfColumn(Slow)));
            session.mathModified = true;
        }));
        m_functionsHold = false;
    }

    void Copy()
    {
        WhileStopped([&] {
            const TimeRange range = PickRange();
            const QString path = TestPath("Copy.pro");
            ASSERT_TRUE(ExtractDataRange(*project, {.data = ExtractedData::Range, .range = range, .targetPath = path}));
            Rows expected = Read(*project);
            Rows copied = Read(*Open(path));
            // A copy may close with the scan that follows its range.
            for (Rows* rows : {&expected, &copied})
                std::erase_if(*rows, [&](const Row& row) { return !IsWithin(row, range); });
            EXPECT_TRUE(HaveSameScans(copied, expected));
        });
    }

    void Combine()
    {
        WhileStopped([&] {
            const QString path = TestPath("Combined.pro");
            if (HasFiles() && Pick(2))
                ASSERT_TRUE(CombineAutoFileRecords(*project, CopyAutoFileList(*project), path));
            else
                ASSERT_EQ(CombineProject({project->files.path}, {.target = path}), path);
            EXPECT_TRUE(HaveSameScans(Read(*Open(path)), Read(*project)));
        });
    }

    void DeleteRange()
    {
        WhileStopped([&] {
            const TimeRange range = PickRange();
            const QString file = std::ranges::find(m_rows, range.first, &Row::time)->file;
            if (HasFiles())
                ASSERT_TRUE(SelectAutoFile(*project, FindAutoFile(*project, GetFileTitleAfterTilde(file, true)), true));
            ASSERT_TRUE(DeleteDataRange(*project, range));
            std::erase_if(m_rows, [&](const Row& row) { return row.file == file && IsWithin(row, range); });
            ForgetLiveMath();
        });
    }

    /// A second project has recorded what the meter failed to tell the first.
    void FillGap()
    {
        constexpr int Logged = 9000;
        const int scans = 2 + Pick(5);
        Record(scans, ValueStatus::NoData);
        const std::size_t first = m_rows.size() - scans;
        Record(2);
        WhileStopped([&] {
            const TimeValue now = GetLocalTimeSeconds();
            const auto logger = engine.MakeProject(meter.Index(), QString("Logger%1").arg(m_fast));
            UseNumberedFiles(*logger);
            UseChangedValues(*logger);
            engine.clock.Set(m_rows[first].time);
            for (int scan = 0; scan < scans; ++scan) {
                meter.SetValues({static_cast<float>(Logged + scan), Logged});
                logger->run.jobs.Assign(ProjectJob::ChangeAutoFile, scan == scans / 2);
                scan == 0 ? Start(*logger) : Scan(*logger, 1);
                m_rows[first + scan].values[Fast] = Logged + scan;
                m_rows[first + scan].values[Slow] = Logged;
            }
            engine.Stop(*logger);
            DropProjectDocument(*logger);
            engine.clock.Set(now);
            EXPECT_EQ(ImportGapData(*project, logger->files.path), GapImportResult::Done);
            ForgetLiveMath();
        });
    }

    // Comparing

    Row RowAt(const RecordedDataReader& reader) const
    {
        Row row{.time = reader.Time(), .file = reader.CurrentFile().path};
        for (int column = 0; column < ColumnCount; ++column)
            row.values[column] = NumberOf(reader.Value(NumberOfColumn(column) - 1));
        return row;
    }

    Rows Read(CProject& recorder) const
    {
        Rows rows;
        for (RecordedDataReader reader(recorder); reader.Next();)
            rows.push_back(RowAt(reader));
        return rows;
    }

    void CompareMath(const Row& read, const Row& shown) const
    {
        SCOPED_TRACE(testing::Message() << "second " << read.time - begin << " of " << read.file.toStdString());
        ASSERT_EQ(read.values[Scaled], read.values[Fast] * m_factor + read.values[Slow]);
        // Files are read in the order of their times, which after a clock set back is not that of their recording.
        const bool inOrder = m_secondsBack == 0 || !HasFiles();
        for (int column = Integral; column < ColumnCount; ++column) {
            if (column == Totalizer ? shown.totalizerHolds && inOrder : shown.functionsHold)
                ASSERT_EQ(read.values[column], shown.values[column]) << Formulas[column - Scaled];
        }
    }

    void Compare()
    {
        Flush();
        UpdateDataFileInfo(*project);
        const Rows read = Read(*project);
        if (m_secondsBack == 0)
            ASSERT_TRUE(HaveSameScans(read, m_rows));
        const Rows found = ByFile(read);
        const Rows shown = ByFile(m_rows);
        ASSERT_TRUE(HaveSameScans(found, shown));
        for (std::size_t index = 0; index < found.size() && !HasFailure(); ++index)
            CompareMath(found[index], shown[index]);

        RecordedDataReader reader(*project);
        for (int seek = 0; seek < 3; ++seek) {
            const int number = Pick(static_cast<int>(read.size()));
            ASSERT_TRUE(reader.SeekBlock(number) && reader.Next());
            ASSERT_EQ(RowAt(reader).values, read[number].values) << "when reading begins at scan " << number;
        }
    }

    void Play()
    {
        using Self = RandomSequences;
        static const std::pair<const char*, void (Self::*)()> Operations[] = {
            {"restart", &Self::Restart},      {"clock", &Self::SetClock},        {"files", &Self::ChangeFiles},
            {"insert", &Self::InsertChannel}, {"formula", &Self::ChangeFormula}, {"copy", &Self::Copy},
            {"combine", &Self::Combine},      {"delete", &Self::DeleteRange},    {"gap", &Self::FillGap}};
        constexpr int Steps = 14;
        std::string played;
        Begin();
        Record(4);
        for (int step = 0; step < Steps && !HasFailure(); ++step) {
            const auto& [name, operation] = Operations[Pick(std::size(Operations))];
            SCOPED_TRACE(played += std::string(" ") + name);
            (this->*operation)();
            Record(3 + Pick(12));
            Compare();
        }
    }

private:
    std::mt19937 m_random{static_cast<unsigned>(std::get<int>(GetParam()))};
    Rows m_rows; ///< in the order of their recording
    int m_fast = 0;
    int m_slow = 0;
    int m_factor = 1;
    int m_inserted = 0;
    bool m_functionsHold = true;
    int m_secondsBack = 0;
};

/// Set ZELK_SEEDS for a longer search.
int SeedCount()
{
    return std::max(qEnvironmentVariableIntValue("ZELK_SEEDS"), 5);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomSequences,
                         testing::Combine(testing::Values(SaveMode::FixedBlocks, SaveMode::ChangedValues),
                                          testing::Values(AutoFileMode::Off, AutoFileMode::Standard,
                                                          AutoFileMode::Extended),
                                          testing::Range(0, SeedCount())));

/// These once failed.
INSTANTIATE_TEST_SUITE_P(FormerFailures, RandomSequences,
                         testing::Combine(testing::Values(SaveMode::FixedBlocks),
                                          testing::Values(AutoFileMode::Standard), testing::Values(36, 56, 58, 66)));

TEST_P(RandomSequences, LeaveTheRecordingTrue)
{
    Play();
}

} // namespace
