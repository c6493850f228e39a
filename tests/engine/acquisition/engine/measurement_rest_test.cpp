// The measurement thread rests while nothing is due. Nothing may come later for that.

#include "engine_fixture.h"

#include "common/system/measurement_rest.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/project/scan/time_base.h"

namespace {

struct RestCase {
    const char* name;
    double seconds;
    std::function<void(CProject& project, DeviceInterfaceData& device, TimeValue begin)> prepare;
    double clockStep = 0; ///< in the midst of a rest, half-way
};

void PrintTo(const RestCase& value, std::ostream* out)
{
    *out << value.name;
}

/// What happened, in milliseconds since the start.
struct History {
    std::vector<std::pair<std::string, long>> events;
    int passes = 0;
};

class MeasurementRest : public EngineFixture, public testing::WithParamInterface<RestCase> {
protected:
    History Run(bool rests)
    {
        // Off every grid, and at the same time of another hour.
        const TimeValue start = begin + 3600 * ++m_runs + 0.123;
        engine.clock.Set(start);
        engine.services.RunMeasurementPass(); // notices the jump
        meter.Record().autoRunLastPoll = 0;   // of the run before
        History history;
        const auto note = [&](const char* what) {
            history.events.emplace_back(what, std::lround((GetLocalTimeSeconds() - start) * 1000));
        };
        meter.On(DEV_CMD_GET_DATA, [&note](const DriverCall&) -> DriverAnswer {
            note("poll");
            return NotHandled;
        });
        GetParam().prepare(*project, meter.Record(), start);
        EXPECT_EQ(engine.Start(*project), StartResult::Started);

        long nextPass = 0;
        bool stopping = false;
        constexpr int TickMilliseconds = 50;
        const long end = std::lround(GetParam().seconds * 1000);
        for (long time = 0; time < end; ++time) {
            if (time == end / 2 + 13)
                engine.clock.Set(GetLocalTimeSeconds() + GetParam().clockStep);
            if (!rests || time >= nextPass) {
                const double rest = engine.services.RunMeasurementPass() - GetLocalTimeSeconds();
                nextPass = time + std::lround(std::ceil(rest * 1000 - 1e-3));
                ++history.passes;
            }
            if (!std::exchange(stopping, project->run.state.Has(RunState::StopRequested)) && stopping)
                note("stop");
            if (time % TickMilliseconds == 0)
                RunProjectTick();
            engine.clock.Advance(0.001);
        }
        engine.Stop(*project);
        meter.Answer(DEV_CMD_GET_DATA, NotHandled);
        return history;
    }

private:
    int m_runs = 0;
};

TEST_P(MeasurementRest, EverythingHappensAsWithAPassInEachMillisecond)
{
    const History always = Run(false);
    const History resting = Run(true);
    EXPECT_FALSE(always.events.empty());
    EXPECT_EQ(resting.events, always.events);
    EXPECT_LT(resting.passes, always.passes / 10);
}

const RestCase RestCases[] = {
    {"Interval", 5, [](CProject& project, auto&, TimeValue) { SetScanInterval(project, 0.137); }},
    {"UnevenInterval", 5, [](CProject& project, auto&, TimeValue) { SetScanInterval(project, 1.0 / 7); }},
    {"ClockAligned", 7,
     [](CProject& project, auto&, TimeValue) {
         SetScanInterval(project, 2);
         project.settings.timeSync.enabled = true;
     }},
    {"StartAndStopTime", 5,
     [](CProject& project, auto&, TimeValue begin) {
         SetScanInterval(project, 0.5);
         project.settings.autoStart = {true, begin + 1.111};
         project.settings.autoStop = {true, begin + 3.333};
     }},
    {"StopAfterDuration", 63,
     [](CProject& project, auto&, TimeValue) {
         SetScanInterval(project, 10);
         project.settings.autoStopDuration = {.enabled = true, .minutes = 1};
     }},
    {"StopAfterScans", 3,
     [](CProject& project, auto&, TimeValue) {
         SetScanInterval(project, 0.3);
         project.settings.autoStopScans = {true, 4};
     }},
    {"DeviceThatRunsByItself", 5,
     [](CProject& project, DeviceInterfaceData& device, TimeValue) {
         SetScanInterval(project, 2);
         device.autoRun.autoRunMode = AutoRunMode::Interval;
         device.autoRun.autoRunInterval = 0.77f;
     }},
    {"ClockSetBack", 5, [](CProject& project, auto&, TimeValue) { SetScanInterval(project, 0.7); }, -100},
    {"SummerTime", 9, [](CProject& project, auto&, TimeValue) { project.settings.timeSync.enabled = true; }, 3600},
};

INSTANTIATE_TEST_SUITE_P(Cases, MeasurementRest, testing::ValuesIn(RestCases),
                         [](const auto& info) { return std::string(info.param.name); });

using MeasurementCall = EngineFixture;

TEST_F(MeasurementCall, ABusyDeviceAndAWaitingOutputAskForEveryPass)
{
    Start();
    const auto restsNow = [this] { return engine.services.RunMeasurementPass() > GetLocalTimeSeconds(); };
    EXPECT_TRUE(restsNow());
    meter.SetPoll(ScriptedPoll::Hang);
    engine.Run(1);
    EXPECT_FALSE(restsNow());
    meter.SetPoll(ScriptedPoll::Deliver);
    EXPECT_TRUE(restsNow());
    meter.Answer(DEV_CMD_WRITE_OUTPUTS, DEV_STATUS_NOT_AVAILABLE);
    meter.Record().measurementHold = OutputState::Waiting;
    EXPECT_FALSE(restsNow());
    meter.Record().measurementHold = OutputState::None;
}

TEST_F(MeasurementCall, AnAlignedScanWaitsForNoMoreThanTheAnswerOfAnotherProject)
{
    ScriptedDevice& slow = engine.devices.AddScripted(1);
    AddDeviceChannels(*project, slow.Index());
    SetScanInterval(*project, 10);
    const auto aligned = engine.MakeProject(meter.Index(), "Aligned");
    SetScanInterval(*aligned, 2);
    aligned->settings.timeSync.enabled = true;
    Start();
    ASSERT_EQ(engine.Start(*aligned), StartResult::Started);
    engine.Run(9.75);
    slow.SetPoll(ScriptedPoll::Hang);
    engine.Run(3);
    const int scans = aligned->run.scanCount;
    engine.clock.Advance(0.25);
    EXPECT_EQ(engine.services.RunMeasurementPass(), GetLocalTimeSeconds());
    engine.services.RunMeasurementPass();
    EXPECT_EQ(aligned->run.scanCount, scans + 1);
}

TEST_F(MeasurementCall, TheClockGoesOnDuringARestAndNeverBeyondIt)
{
    ZEL& zel = TheEngine();
    zel.PublishClock(begin);
    zel.RestUntil(begin + 0.02);
    engine.clock.Advance(0.01);
    EXPECT_EQ(zel.PublishedClock(), GetLocalTimeSeconds());
    engine.clock.Advance(100);
    EXPECT_EQ(zel.PublishedClock(), begin + 0.02) << "a thread that hangs is noticed";
    engine.clock.Set(begin - 3600);
    EXPECT_EQ(zel.PublishedClock(), begin);
    zel.PublishClock(0);
}

TEST(MeasurementWakeCall, EndsARestAlsoWhenItCameFirst)
{
    constexpr int Minutes = 600'000;
    WakeMeasurement();
    RestUntilMillisecond(Minutes);
    std::jthread caller([] {
        SleepMilliseconds(20);
        WakeMeasurement();
    });
    RestUntilMillisecond(Minutes);
}

} // namespace
