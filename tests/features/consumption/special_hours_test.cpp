// A plant through the hours in which summer time begins or ends, a year begins or a clock is put right, against a list
// of what it has measured.

#include "common/format.h"
#include "common/time/locale_settings.h"
#include "common/time/time_text.h"
#include "common/time/time_zone.h"
#include "engine/project/scan/time_base.h"
#include "features/analysis/statistics/statistic_run.h"
#include "features/consumption/consumption_report.h"
#include "features/export/text_export.h"
#include "support/recording_plant.h"
#include "support/summer_clock.h"

#include <gmock/gmock.h>

#include <random>

namespace {

// The model

/// Of the hour, day, month or year that holds the time, or of a later one.
TimeValue BeginOf(char period, TimeValue time, int later = 0)
{
    const TimeFields at = SplitTimeValue(time);
    switch (period) {
    case 'H':
        return MakeTimeValue({.day = at.day, .month = at.month, .year = at.year, .hour = at.hour + later});
    case 'D':
        return MakeTimeValue({.day = at.day + later, .month = at.month, .year = at.year});
    case 'M':
        return MakeTimeValue({.month = at.month + later, .year = at.year});
    default:
        return MakeTimeValue({.year = at.year + later});
    }
}

/// The channels.
enum {
    Flow,
    Counter,
    FlowTotal,
    CounterTotal,
    ChannelCount
};

struct Row {
    TimeValue time = 0;
    std::array<int, ChannelCount> values = {};
    int file = 0;
};

/// A total begins anew with each period. What was counted between two scans belongs to the second one.
void AddTotals(std::vector<Row>& rows, char period)
{
    Row before{.time = rows[0].time, .values = {0, rows[0].values[Counter]}};
    for (Row& row : rows) {
        if (BeginOf(period, row.time) != BeginOf(period, before.time))
            before.values[FlowTotal] = before.values[CounterTotal] = 0;
        row.values[FlowTotal] = before.values[FlowTotal] + row.values[Flow];
        row.values[CounterTotal] = before.values[CounterTotal] + row.values[Counter] - before.values[Counter];
        before = row;
    }
}

class SpecialHours : public RecordingPlant, public testing::WithParamInterface<int> {
protected:
    SpecialHours()
    {
        UseTimeZone("Europe/London");
        TheLocaleSettings() = {};
        SetScanInterval(*project, m_interval);
        project->channels[Counter].settings.type = ChannelType::Integrator;
        for (const char* formula : {"TR1_1", "TR2_1"})
            AddTestMathChannel(*project, QString(formula) + m_period);
        for (Channel& channel : project->channels) {
            channel.settings.automaticDecimals = false;
            channel.settings.decimals = 0;
        }
        if (Pick(2) == 0)
            UseChangedValues(*project);
        ChooseFiles();
        EXPECT_EQ(SaveProjectFile(*project), SaveResult::Saved);
    }
    ~SpecialHours() override { InitTimeZone(); }

    int Pick(std::size_t count) { return static_cast<int>(m_random() % count); }

    // Automatic files

    void ChooseFiles()
    {
        using enum AutoFileMode;
        const int length = Pick(3);
        m_filePeriod = "HDM"[length];
        project->settings.autoFile = {.mode = std::array{Off, Standard, Extended}[Pick(3)],
                                      .triggers = {AutoFileTrigger::Fixpoint, AutoFileTrigger::ScanCount},
                                      .standardPeriod = std::array{AutoFilePeriod::Hourly, AutoFilePeriod::Daily,
                                                                   AutoFilePeriod::Monthly}[length],
                                      .scanLimit = 2 + Pick(50),
                                      .fixpointPeriod = std::array{FixpointPeriod::Hourly, FixpointPeriod::Daily,
                                                                   FixpointPeriod::Monthly}[length],
                                      .restart = AutoFileRestart::CreateNewFile};
    }

    bool BeginsFile(TimeValue time, const Row& before, bool isRestarted) const
    {
        const AutoFileSettings& files = project->settings.autoFile;
        const bool isLater = BeginOf(m_filePeriod, time) != BeginOf(m_filePeriod, before.time);
        const bool isFull = std::ranges::count(m_rows, before.file, &Row::file) == files.scanLimit;
        return (files.mode == AutoFileMode::Standard && isLater) ||
               (files.mode == AutoFileMode::Extended && (isLater || isFull || isRestarted));
    }

    /// They are read in the order of their first scans, which short ones leave as summer time ends.
    void SortAsRead()
    {
        std::map<int, TimeValue> begins;
        for (const Row& row : m_rows)
            begins.try_emplace(row.file, row.time);
        std::ranges::stable_sort(m_rows, {}, [&](const Row& row) { return begins[row.file]; });
        AddTotals(m_rows, m_period);
    }

    // What can happen

    void Measure()
    {
        const bool isStart = !project->IsMeasuring();
        const int scans = isStart ? 0 : project->run.scanCount.load();
        Row row{.values = {1 + Pick(9), m_counter += Pick(9)}};
        meter.SetValues({static_cast<float>(row.values[Flow]), static_cast<float>(row.values[Counter])});
        if (isStart)
            Start();
        // A correction may delay it.
        for (int passes = m_interval / Pass + 1; passes > 0 && project->run.scanCount == scans; --passes)
            engine.Run(Pass, Pass);
        ASSERT_EQ(project->run.scanCount, scans + 1);
        row.time = project->run.scanTime;
        ASSERT_NEAR(row.time, GetLocalTimeSeconds(), Pass);
        if (!m_rows.empty())
            row.file = m_rows.back().file + BeginsFile(row.time, m_rows.back(), isStart);
        m_rows.push_back(row);
        AddTotals(m_rows, m_period);
        for (int channel = 0; channel < ChannelCount; ++channel)
            ASSERT_EQ(Live(channel + 1), m_rows.back().values[channel]) << "channel " << channel + 1;
    }

    void Restart()
    {
        Stop();
        engine.Pass();
        engine.clock.Advance(std::array{5, 4'000, 90'000}[Pick(3)]);
    }

    void PutClockRight() { engine.clock.Set(GetStandardTime() + std::array{-20, 20, 5'400, 180'000}[Pick(4)]); }

    void Play()
    {
        const TimeValue newYear = MakeTimeValue({.year = 2025});
        const TimeValue special = std::array{SummerClock::Start, SummerClock::End, SummerClock::End, newYear}[Pick(4)];
        engine.clock.Set(special - (12 + Pick(20)) * m_interval);
        std::string played;
        for (int scan = 0; scan < 100 && !HasFailure(); ++scan) {
            if (scan > 0 && Pick(40) == 0) {
                played += " restart";
                Restart();
            }
            if (Pick(40) == 0) {
                played += " clock";
                PutClockRight();
            }
            SCOPED_TRACE(FormatDateTime(GetLocalTimeSeconds()).toStdString() + played);
            Measure();
        }
        Stop();
        engine.Pass();
    }

    // Comparing

    void CompareRecording(CProject& recorded) const
    {
        std::size_t next = 0;
        QString file;
        for (RecordedDataReader reader(recorded); reader.Next(); ++next) {
            ASSERT_LT(next, m_rows.size());
            const Row& row = m_rows[next];
            SCOPED_TRACE(FormatDateTime(row.time).toStdString());
            ASSERT_EQ(reader.Time(), row.time);
            for (int channel = 0; channel < ChannelCount; ++channel)
                ASSERT_EQ(NumberOf(reader.Value(channel)), row.values[channel]) << "channel " << channel + 1;
            const bool beginsFile = std::exchange(file, reader.CurrentFile().path) != file;
            ASSERT_EQ(beginsFile, next == 0 || row.file != m_rows[next - 1].file);
        }
        ASSERT_EQ(next, m_rows.size());
    }

    /// In an export, a statistic and a report of the period that holds the time.
    void CompareTotals(CProject& recorded, TimeValue time) const
    {
        const TimeRange period{BeginOf(m_period, time), BeginOf(m_period, time, 1)};
        const TimeRange withItsEnd{period.first, period.last - 1};
        SCOPED_TRACE(FormatDateTime(period.first).toStdString());
        const auto isWithin = [&](const Row& row) { return row.time >= period.first && row.time < period.last; };
        const auto first = std::ranges::find_if(m_rows, isWithin);
        const auto end = std::find_if_not(first, m_rows.end(), isWithin);
        const auto& totals = (end - 1)->values;

        QByteArray lines;
        for (const Row& row : std::span(first, end))
            lines += FormatBytes("%d;%d;%d;%d\r\n", row.values[0], row.values[1], row.values[2], row.values[3]);
        const ExportSettings settings{
            .type = ExportType::Csv, .index = ExportIndex::None, .items = {.number = false, .unit = false}};
        const QString file = TestPath("Period.csv");
        ASSERT_TRUE(ExportProjectData(recorded, {.range = withItsEnd, .outputFile = file}, &settings));
        EXPECT_EQ(ReadTestFile(file), lines);

        MultiFramePrintJob statistic;
        statistic.range = withItsEnd;
        statistic.exactEnd = statistic.allStatistics = statistic.silent = true;
        statistic.readProjectFiles = recorded.settings.autoFile.IsOn();
        ASSERT_EQ(ComputeStatistics(recorded, statistic), StatisticOutcome::Completed);
        EXPECT_EQ(statistic.results[FlowTotal].maximum, totals[FlowTotal]);

        // Here, what was counted between two scans belongs to the first one.
        const int counted = (end == m_rows.end() ? end - 1 : end)->values[Counter] - first->values[Counter];
        RAReportInfo report{.items = {{.channels = {{Flow}}}, {.channels = {{Counter}}}}};
        const auto output = BuildReport(recorded, report, period, false);
        ASSERT_TRUE(output);
        EXPECT_EQ(output->rows[0].section(u'\1', 1).toDouble(), totals[FlowTotal]);
        EXPECT_EQ(output->rows[1].section(u'\1', 1).toDouble(), counted);
    }

    static constexpr int Pass = 300; ///< seconds

    const SummerClock clock{engine.clock};
    std::mt19937 m_random{static_cast<unsigned>(GetParam())};
    const int m_interval = std::array{300, 1'200, 3'600}[Pick(3)];
    const char m_period = "HDMY"[Pick(4)];
    char m_filePeriod = 0;
    int m_counter = 1'000'000;
    std::vector<Row> m_rows;
};

/// Set ZELK_SEEDS for a longer search.
INSTANTIATE_TEST_SUITE_P(Seeds, SpecialHours,
                         testing::Range(0, std::max(qEnvironmentVariableIntValue("ZELK_SEEDS"), 25)));

TEST_P(SpecialHours, LoseNoScanAndNoTotal)
{
    Play();
    if (HasFailure())
        return;
    SortAsRead();
    const auto recorded = Open(TestPath("Plant.pro"));
    CompareRecording(*recorded);
    for (int periods = 5; periods > 0 && !HasFailure(); --periods)
        CompareTotals(*recorded, m_rows[Pick(m_rows.size())].time);
}

} // namespace
