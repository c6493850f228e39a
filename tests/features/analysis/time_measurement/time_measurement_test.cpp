#include "engine/project/recording/recording_fixture.h"
#include "features/analysis/time_measurement/time_measurement_file.h"
#include "features/analysis/time_measurement/time_measurement_run.h"
#include "support/scripted_prompts.h"

using TimeMeasurement = RecordingFixture;

TEST_F(TimeMeasurement, TimersRunFromTheirStartToTheirStopCondition)
{
    project->settings.interval.seconds = 0.5;
    project->channels[2].settings.options.Set(ChannelOption::MathOn);
    ChangeMathString(project->channels[2], "X3+100");
    AddTestMathChannel(*project, "X2*2");
    Prepare();
    for (int n = 0; n <= 7400; ++n) {
        const ScanChannelInfo ramp{0, static_cast<float>(n)};
        Scan(Start + n * 0.5, {{0, n >= 4 && n < 19 ? 1.0f : 0.0f},
                               n == 10 ? ScanChannelInfo::WithStatus(ValueStatus::Error, 10) : ramp,
                               ramp});
    }
    Flush();
    const QString path = TestPath("a.tmf");
    WriteTestFile(path, "V1.0\r\n10\r\n"
                        "1,x1,0,1,x1,1,1,valve,0,0\r\n"
                        "1,X2,2,10,X2,4,20.5,skips the invalid scan,0,0\r\n"
                        "1,X2,0,5,X2,3,5,same scan,0,0\r\n"
                        "0,X1,0,1,X1,1,1,off,0,0\r\n"
                        "1,X1,4,1,X1,0,0,never,0,0\r\n"
                        "1,X1,0,1,X1,5,0,to the end,0,0\r\n"
                        "1,M3,0,110,X3,0,110,after and before the formula,0,0\r\n"
                        "1,M4,4,X2,M4,4,M3,channels,0,0\r\n"
                        "1,X4,0,2,X1,0,0,computed,0,0\r\n"
                        "1,X1,0,1,X1,0,M5,,0,0\r\n");
    ScriptedPrompts user;
    ASSERT_TRUE(RunTimeMeasurement(*project, path));
    EXPECT_THAT(TimeMeasurementResultLines(*project),
                testing::ElementsAre("01: 0h00m7.5s valve", "02: 0h00m05s skips the invalid scan",
                                     "03: 0h00m00s same scan", "05: Timer not started! never",
                                     "06: 1h01m38s to the end", "07: 0h00m50s after and before the formula",
                                     "08: 0h00m50s channels", "09: Invalid channel number! computed",
                                     "10: Invalid channel number! "));

    user.cancelAtPercent = 10;
    ASSERT_TRUE(RunTimeMeasurement(*project, path));
    EXPECT_LT(MeasuredDuration(project->statistics.timeMeasurements[5]).value(), 600);

    QFile::remove(dataFile);
    EXPECT_FALSE(RunTimeMeasurement(*project, path));
    EXPECT_FALSE(MeasuredDuration(project->statistics.timeMeasurements[0]));
}

TEST_F(TimeMeasurement, ATimerRunsOnOverTheEndOfSummerTime)
{
    Prepare();
    for (int n = 0; n < 1200; ++n)
        Scan(Start + (n < 600 ? n : n - 3600), {{0, n >= 100 && n < 1100 ? 1.0f : 0.0f}, {}, {}});
    Flush();
    const QString path = TestPath("a.tmf");
    WriteTestFile(path, "V1.0\r\n2\r\n1,X1,0,1,X1,1,1,,0,0\r\n1,X1,0,1,X1,5,0,,0,0\r\n");
    const ScriptedPrompts user;
    ASSERT_TRUE(RunTimeMeasurement(*project, path));
    EXPECT_THAT(TimeMeasurementResultLines(*project), testing::ElementsAre("01: 0h16m40s ", "02: 0h18m19s "));
}

TEST_F(TimeMeasurement, ShortAndDamagedFilesAreCompleted)
{
    const QString path = TestPath("a.tmf");
    EXPECT_FALSE(LoadTimeMeasurements(path));
    WriteTestFile(path, "V9\r\n3\r\n1,M2,4,2.5,X3,5,M1,hot, dry,0,0\r\n0,X7,?\r\n");
    ASSERT_TRUE(SaveTimeMeasurements(path, LoadTimeMeasurements(path).value()));
    EXPECT_EQ(ReadTestFile(path), "V1.0\r\n10\r\n1,M2,4,2.5,X3,5,M1,hot,0,0\r\n0,X7,4,2.5,X3,5,M1,,0,0\r\n" +
                                      QByteArray("0,x1,0,1,x1,1,1,,0,0\r\n").repeated(8));
}

TEST_F(TimeMeasurement, ConditionsNeedChannelsOrNumbers)
{
    const std::tuple<const char*, const char*, bool> cases[] = {
        {" m2", "2,5", true}, {"x1", "x12", true}, {"X0", "1", false},  {"Y1", "1", false}, {"X", "1", false},
        {"X1.5", "1", false}, {"X1", "Z1", false}, {"X1", "1a", false}, {"X1", "", false},  {"1", "1", false}};
    for (const auto& [operand, value, accepted] : cases) {
        TMInfo measurement;
        measurement.stop = {operand, TMOperator::Equal, value};
        EXPECT_EQ(NormalizeTimeMeasurement(measurement), accepted) << operand << ' ' << value;
    }
}
