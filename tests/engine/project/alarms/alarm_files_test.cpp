#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "engine/project/alarms/alarm_colors.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/alarm_periods.h"
#include "engine/project/alarms/logged_channels.h"
#include "engine/project/file/file_names.h"
#include "support/alarm_rig.h"
#include "support/qt_printers.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

namespace {

constexpr TimeValue Start = AlarmRig::Start;
constexpr Color Plain = 1;

void LogAlarm(AlarmRig& rig, int level, double start, double end)
{
    AlarmLines lines;
    FormatChannelValueLine(
        lines, *rig.project, rig.project->channels[0], level,
        {.kind = AlarmLineKind::Cleared, .eventTime = Start + start, .endTime = end ? Start + end : 0});
    SaveAlarms(*rig.project, lines);
    TheSaveManager().Drain();
}

TEST(AlarmFiles, LinesGoToTheirMonthAndToTheSecondCopy)
{
    AlarmRig rig;
    EnsureDirectoryExists(TestPath("Copy"));
    rig.project->settings.secondCopy = {true, TestPath("Copy")};
    const TimeValue june = MakeTimeValue({.month = 6, .year = 2024});
    SaveAlarms(*rig.project, {"May", {}}, june - 0.1);
    SaveAlarms(*rig.project, {"June, ", {}}, june);
    SaveAlarms(*rig.project, {"a moment later", {}}, june + 0.1);
    TheSaveManager().RunPass();
    EXPECT_EQ(TheSaveManager().PendingCount(), 4u) << "one write for a file";
    TheSaveManager().Drain();
    EXPECT_EQ(ReadFileToBuffer(TestPath("Plant.alm2024_05")), "May");
    EXPECT_EQ(ReadFileToBuffer(TestPath("Plant.alm2024_06")), "June, a moment later");
    EXPECT_EQ(ReadFileToBuffer(TestPath("Copy/Plant.alm2024_06")), "June, a moment later");
}

TEST(AlarmFiles, ListingWidensTheRangeAndDeletingSparesOtherFiles)
{
    AlarmRig rig;
    for (const char* extension : {"alm2024_07", "alm2024_06", "alm2024_02", "alm2023_12", "ALM", "almond.pro"})
        WriteWholeFile(TestPath(QString("Plant.") + extension), "x");
    QStringList listed;
    for (const QString& path : ListAlarmFiles(TestPath("Plant.pro"), MakeTimeValue({.month = 3, .year = 2024}),
                                              MakeTimeValue({.day = 31, .month = 3, .year = 2024})))
        listed.append(GetFileExtension(path));
    EXPECT_EQ(listed, (QStringList{"ALM", "alm2024_02", "alm2024_06"}));
    EXPECT_TRUE(ListAlarmFiles(TestPath("Plan?.pro")).isEmpty());

    DeleteAlarmFiles(*rig.project);
    EXPECT_TRUE(GetAlarmFiles(*rig.project).isEmpty());
    EXPECT_TRUE(FileExists(TestPath("Plant.almond.pro")));
}

TEST(AlarmFiles, AnAlarmBehindATornLineIsRead)
{
    AlarmRig rig;
    const QString path = MakeMonthlyAlarmFileName(rig.project->files.path, Start);
    LogAlarm(rig, 0, 10, 20);
    AppendTextToFile(path, "!12ab,001,A0");
    LogAlarm(rig, 0, 30, 40);
    AppendTextToFile(path, QByteArray("!12ab,") + AcknowledgementMark + "001\tH");
    LogAlarm(rig, 0, 50, 60);
    AlarmHistory history;
    EXPECT_FALSE(ReadAlarmFile(GetAlarmFileName(*rig.project), history, 0, 0, true).failed);
    EXPECT_EQ(history.size(), 3u);
}

TEST(AlarmPeriods, OverlapsMergeAndOnlyTheLastOpenAlarmCounts)
{
    AlarmRig rig;
    for (const auto& [start, end] : {std::pair{10, 20}, {15, 30}, {16, 18}, {32, 0}, {35, 40}, {50, 0}})
        LogAlarm(rig, 0, start, end);
    std::vector<double> times;
    for (const AlarmRangeInfo& period : GetAlarmPeriods(*rig.project, Start, Start + 99))
        times.insert(times.end(), {period.start - Start, period.end - Start});
    EXPECT_EQ(times, (std::vector<double>{10, 30, 35, 40, 50, 99}));
}

TEST(AlarmColors, LiveColorFollowsPriorityAndAcknowledgement)
{
    AlarmRig rig;
    rig.Arm(1, 0, ALARM_TYPE_H, "1").colour = 10;
    rig.Arm(1, 1, ALARM_TYPE_H, "1").priority = 1;
    const auto color = [&] {
        return GetChannelAlarmColor(rig.project->channels[0],
                                    {.defaultColor = Plain, .goneUnacknowledged = 2, .activeAcknowledged = 3});
    };
    rig.Scan(0, {1});
    EXPECT_EQ(color(), (ChannelAlarmColor{10, 0}));
    AcknowledgeAlarms(*rig.project, std::vector{rig.State(1, 0).alarmId, rig.State(1, 1).alarmId},
                      {.runActions = false});
    EXPECT_EQ(color(), (ChannelAlarmColor{3, -1}));
    rig.Scan(1, {0});
    EXPECT_EQ(color().color, Plain);
    rig.Scan(2, {1});
    rig.Scan(3, {0});
    EXPECT_EQ(color().color, 2u);
}

TEST(AlarmColors, RecordedValuesByLimitsOrByIntervals)
{
    AlarmRig rig;
    Channel& channel = rig.project->channels[0];
    rig.Arm(1, 0, ALARM_TYPE_H, "0.5");
    rig.Arm(1, 1, ALARM_TYPE_L, "-1");
    for (const auto& [value, level] : {std::pair{0.4999999f, 0}, {0.499f, -1}, {-1.0f, 1}})
        EXPECT_EQ(GetChannelAlarmColor(*rig.project, channel, {.value = {0, value}}).level, level) << value;

    LogAlarm(rig, 0, 10, 20);
    LogAlarm(rig, 4, 15, 16);
    LogAlarm(rig, 4, 25, 0);
    LogAlarm(rig, 0, 30, 40);
    LogAlarm(rig, 4, 50, 51);
    LogAlarm(rig, 0, 60, 0);
    AlarmIntervals intervals = BuildAlarmIntervals(*rig.project, Start, Start + 99);
    for (const auto& [time, level] :
         {std::pair{9, -1}, {10, 0}, {16, 4}, {26, -1}, {40, 0}, {12, -1}, {41, -1}, {50, 4}, {59, -1}, {98, 0}}) {
        const RecordedColorQuery query{.recorded = {Start + time}, .intervals = &intervals};
        EXPECT_EQ(GetChannelAlarmColor(*rig.project, channel, query).level, level) << time;
    }
}

TEST(AlarmColors, AnAlarmOfOneScanIsFoundAtAnyFractionOfASecond)
{
    AlarmRig rig;
    rig.Arm(1, 0, ALARM_TYPE_H, "0.5");
    for (const double scan : {10.257, 20.231, 30.75})
        LogAlarm(rig, 0, scan, scan);
    AlarmIntervals intervals = BuildAlarmIntervals(*rig.project, Start, Start + 30.75);
    for (const auto& [time, level] : {std::pair{10.157, -1}, {10.257, 0}, {10.357, -1}, {20.231, 0}, {30.75, 0}}) {
        const RecordedColorQuery query{.recorded = {Start + time}, .intervals = &intervals};
        EXPECT_EQ(GetChannelAlarmColor(*rig.project, rig.project->channels[0], query).level, level) << time;
    }
}

TEST(AlarmColors, RecordedAlarmsStayWithTheirChannelsWhenThoseGetOtherNumbers)
{
    AlarmRig rig;
    rig.Arm(1, 0, ALARM_TYPE_H, "0.5");
    LogAlarm(rig, 0, 10, 20);
    rig.project->channels.Insert(0, {});
    AlarmIntervals intervals = BuildAlarmIntervals(*rig.project, Start, Start + 99);
    const RecordedColorQuery query{.recorded = {Start + 15}, .intervals = &intervals};
    for (const auto& [position, level] : {std::pair{0, -1}, {1, 0}, {2, -1}})
        EXPECT_EQ(GetChannelAlarmColor(*rig.project, rig.project->channels[position], query).level, level) << position;
}

TEST(AlarmColors, AnAlarmIsGivenToTheChannelThatHadItAlsoWhenOthersAreCalledAlike)
{
    struct Names {
        QString input, tag, comment;
    };
    const auto find = [](const std::vector<Names>& present, int number, const Names& logged) {
        const auto project = MakeTestProject(static_cast<int>(present.size()));
        for (std::size_t position = 0; position < present.size(); ++position) {
            ChannelSettings& settings = project->channels[position].settings;
            std::tie(settings.inputName, settings.tag, settings.comment) =
                std::tie(present[position].input, present[position].tag, present[position].comment);
        }
        return LoggedChannels(*project).NumberNow(
            {.channel = number, .channelName = logged.input, .tag = logged.tag, .channelComment = logged.comment});
    };
    EXPECT_EQ(find({{"1", "Oven"}, {"2"}, {"1"}}, 1, {"1"}), 1) << "it got a tag, the other is a second device's";
    EXPECT_EQ(find({{"0"}, {"1", "Oven"}}, 1, {"1"}), 2) << "it got a tag and another number";
    EXPECT_EQ(find({{"0"}, {"M", "", "Sum"}, {"M", "", "Mean"}}, 2, {"M", "", "Mean"}), 3) << "the comment tells";
    EXPECT_EQ(find({{"M", "", "Total"}, {"M"}}, 1, {"M", "", "Sum"}), 1) << "it got another comment";
    EXPECT_EQ(find({{"1 ", "", "Sum"}}, 1, {"1"}), 1) << "the file drops the blank";
    EXPECT_EQ(find({{"M"}, {"M", "S1", "Sum"}}, 1, {"M", "", "Sum"}), 2) << "it got a tag beside its comment";
    EXPECT_EQ(find({{"M", "", "Mean"}, {"M", "S2", "Sum"}}, 1, {"M", "S1", "Sum"}), 2) << "another tag, same comment";
    EXPECT_EQ(find({{"M", "S1", "Sum"}, {"M", "", "Sum"}}, 1, {"M", "", "Sum"}), 2) << "the other always had a tag";
    EXPECT_EQ(find({{"M", "S1", "Sum"}, {"M", "Sum"}}, 1, {"M", "Sum"}), 2) << "a tag is no comment";
    EXPECT_EQ(find({{"1", "Oven"}, {"2", "Pump"}}, 2, {"3", "Valve"}), 0) << "it was removed";
}

} // namespace
