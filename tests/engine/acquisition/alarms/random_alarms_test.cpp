// Seeded random sequences of all that can happen to alarms, against a model of what they, their outputs and their log
// do.

#include "common/time/clock.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "support/test_engine.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace {

// The model

bool IsConditionMet(const AlarmLevelSettings& level, bool stands, ScanChannelInfo value, ScanChannelInfo before)
{
    const auto isOneOf = [&](auto... types) { return ((level.type == types) || ...); };
    if (value.IsValid()) {
        const double limit = level.valueText.toDouble();
        const double slack = stands ? level.hysteresis : 0;
        const double change = before.IsValid() ? std::fabs(value.value - before.value) : std::nan("");
        return (isOneOf(ALARM_TYPE_H, ALARM_TYPE_H_OFL) && value.value >= limit - slack) ||
               (isOneOf(ALARM_TYPE_L, ALARM_TYPE_L_UFL) && value.value <= limit + slack) ||
               (isOneOf(ALARM_TYPE_DH, ALARM_TYPE_DHS) && change >= limit - slack) ||
               (isOneOf(ALARM_TYPE_DL, ALARM_TYPE_DLS) && change <= limit + slack);
    }
    const ValueStatus status = value.Status();
    return (stands && level.flags.Has(ALARM_FLAG_HOLD_ON_INVALID)) ||
           (isOneOf(ALARM_TYPE_OFL, ALARM_TYPE_H_OFL) && status == ValueStatus::Overflow) ||
           (isOneOf(ALARM_TYPE_UFL, ALARM_TYPE_L_UFL) && status == ValueStatus::Underflow) ||
           (isOneOf(ALARM_TYPE_ND) && status == ValueStatus::NoData) ||
           (isOneOf(ALARM_TYPE_ERR) && status != ValueStatus::NoData);
}

/// The only one of its channel, with one output.
struct Alarm {
    bool stands = false;
    bool awaitsUser = false; ///< since it came, even if it has gone
    TimeValue pulseEnd = 0;
    std::vector<std::pair<TimeValue, TimeValue>> log; ///< when it came, and when it last stood
    std::optional<double> metSince;                   ///< on the steady clock
    ScanChannelInfo before = ScanChannelInfo::WithStatus(ValueStatus::NoData);

    bool WantsOutput(OutputBehaviour behaviour) const
    {
        if (behaviour == OutputBehaviour::FollowAlarm)
            return stands;
        return behaviour == OutputBehaviour::ResetWithAck ? awaitsUser : GetLocalTimeSeconds() <= pulseEnd;
    }

    /// What a pause hides is unknown: delays begin anew after it, and an alarm that outlasts it is logged as two.
    void Scan(const AlarmLevelSettings& level, double pulse, ScanChannelInfo value, bool afterPause)
    {
        const TimeValue now = GetLocalTimeSeconds();
        const bool lacksChange = afterPause && (level.type == ALARM_TYPE_DH || level.type == ALARM_TYPE_DL);
        const bool isMet = lacksChange ? stands : IsConditionMet(level, stands, value, before);
        before = value;
        if (!isMet)
            metSince.reset();
        else if (!metSince || afterPause)
            metSince = GetPerformanceSeconds();

        const double secondsMet = GetPerformanceSeconds() - metSince.value_or(0);
        const bool stood = std::exchange(stands, isMet && (stands || secondsMet >= level.delayText.toDouble()));
        if (!stands)
            return;
        if (!stood) {
            awaitsUser = true;
            pulseEnd = now <= pulseEnd ? pulseEnd : now + pulse;
        }
        if (!stood || afterPause)
            log.emplace_back(level.flags.Has(ALARM_FLAG_START_AFTER_DELAY) ? now : now - secondsMet, now);
        log.back().second = now;
    }
};

class RandomAlarms : public testing::TestWithParam<int> {
protected:
    RandomAlarms()
    {
        ChangeSettings([&](BaseConfigInfo& settings) { settings.alarms.backupConditions = m_isBackedUp; });
        SetScanInterval(*project, m_interval);
        unit.OfferIo(0, Outputs, 0);
        for (Channel& channel : project->channels)
            SetAlarm(channel);
    }

    int Pick(int count) { return static_cast<int>(m_random() % count); }
    static QString OutputName(int output) { return QString("ADC - 1: DO%1").arg(output + 1); }
    static AlarmLevelSettings& LevelOf(Channel& channel) { return channel.settings.levels[LevelIndex(channel)]; }
    static int LevelIndex(const Channel& channel) { return channel.number % StandardLevelCount; }
    const AlarmActionInfo& OutputOf(Channel& channel) const
    {
        return project->settings.alarms.Action(LevelOf(channel).actions[1]);
    }

    void SetAlarm(Channel& channel)
    {
        AlarmActionInfo output{.type = ALARM_ACTION_OUTPUT, .option = Pick(3), .text = OutputName(Pick(Outputs))};
        output.outputDuration = std::array{2.5, 9.5, 70.5}[Pick(3)]; // ends between two passes
        const auto type = static_cast<AlarmType>(Pick(AlarmTypeCount));
        AlarmLevelSettings& level = SetTestAlarm(channel, LevelIndex(channel), type, QString::number(Pick(7)));
        level.delayText = QString::number(Pick(3) * m_interval);
        level.hysteresis = static_cast<float>(Pick(3));
        level.actions = {m_message, AddAlarmAction(project->settings.alarms, output)};
        level.flags.Set(ALARM_FLAG_LOG);
        level.flags.Assign(ALARM_FLAG_START_AFTER_DELAY, Pick(2));
        level.flags.Assign(ALARM_FLAG_HOLD_ON_INVALID, Pick(2));
        UpdateLevelActionFlags(channel, *project, LevelIndex(channel));
    }

    void Pass()
    {
        engine.clock.Advance(1);
        for (int input = 0; input < Inputs; ++input) {
            const auto status = static_cast<ValueStatus>(std::max(Pick(12) - 7, 0));
            if (Pick(3) == 0)
                unit.SetValue(input, Pick(10), status);
        }
        engine.Pass();
        if (project->run.scanCount != m_scanCount)
            NoteScan();
        CompareOutputs();
    }

    void NoteScan()
    {
        ASSERT_EQ(project->run.scanCount, ++m_scanCount);
        for (Channel& channel : project->channels) {
            m_alarms[channel.number].Scan(LevelOf(channel), OutputOf(channel).outputDuration, channel.run.current,
                                          m_isAfterPause);
        }
        m_isAfterPause = false;
    }

    void CompareOutputs()
    {
        std::map<QString, bool> wanted;
        for (Channel& channel : project->channels) {
            const AlarmActionInfo& output = OutputOf(channel);
            wanted[output.text] |= m_alarms[channel.number].WantsOutput(output.Behaviour());
        }
        for (int output = 0; output < Outputs; ++output)
            ASSERT_EQ(unit.DigitalOutput(output), wanted[OutputName(output)])
                << "output " << output + 1 << " after " << GetLocalTimeSeconds() - m_begin << " s";
    }

    // What can happen

    void Acknowledge()
    {
        const int number = 1 + Pick(Inputs);
        std::vector<int> ids;
        for (const ChannelAlarmInfo& alarm : project->alarms.current) {
            if (alarm.channelNumber == number)
                ids.push_back(alarm.alarmId);
        }
        AcknowledgeAlarms(*project, ids);
        m_alarms[number].awaitsUser = false;
        CompareOutputs();
    }

    void Pause()
    {
        PauseProject(*project);
        for (int second = Pick(30); second > 0; --second)
            Pass();
        ContinueProject(*project);
        m_isAfterPause = true;
    }

    void Restart()
    {
        Stop();
        for (auto& [number, alarm] : m_alarms)
            alarm = {.stands = m_isBackedUp && alarm.stands,
                     .awaitsUser = m_isBackedUp && alarm.awaitsUser,
                     .log = alarm.log};
        engine.clock.Advance(Pick(100));
        Start();
    }

    /// Ends every pulse.
    void SetClock()
    {
        engine.clock.Set(GetLocalTimeSeconds() + std::array{-3600, -100, 100, 3600}[Pick(4)]);
        for (auto& [number, alarm] : m_alarms)
            alarm.pulseEnd = 0;
    }

    void Start()
    {
        m_isAfterPause = false;
        m_scanCount = 0;
        ASSERT_EQ(engine.Start(*project), StartResult::Started);
    }

    void Stop()
    {
        engine.Stop(*project);
        for (int output = 0; output < Outputs; ++output)
            ASSERT_FALSE(unit.DigitalOutput(output));
    }

    void Play()
    {
        using Self = RandomAlarms;
        static const std::pair<const char*, void (Self::*)()> Operations[] = {{"acknowledge", &Self::Acknowledge},
                                                                              {"pause", &Self::Pause},
                                                                              {"restart", &Self::Restart},
                                                                              {"clock", &Self::SetClock}};
        constexpr int Steps = 30;
        std::string played;
        Start();
        for (int step = 0; step < Steps && !HasFailure(); ++step) {
            const auto& [name, operation] = Operations[Pick(std::size(Operations))];
            SCOPED_TRACE(played += std::string(" ") + name);
            (this->*operation)();
            for (int second = Pick(5 * m_interval); second >= 0 && !HasFailure(); --second)
                Pass();
        }
        Stop();
    }

    void CompareLog() const
    {
        std::vector<std::tuple<int, double, double>> logged, expected;
        for (const auto& [number, alarm] : m_alarms) {
            for (const auto& [first, last] : alarm.log)
                expected.emplace_back(number, first - m_begin, last - m_begin);
        }
        AlarmHistory history;
        ReadAlarmFile(TestPath("Plant.alm"), history, 0, 0, true);
        for (const AlarmHistoryListInfo& alarm : history)
            logged.emplace_back(alarm.channel, alarm.startTime - m_begin, alarm.endTime - m_begin);
        EXPECT_THAT(logged, testing::UnorderedElementsAreArray(expected));
    }

    static constexpr int Inputs = 8;
    static constexpr int Outputs = 6;

    TestEngine engine;
    ScriptedDevice& unit = engine.devices.AddScripted(Inputs);
    std::shared_ptr<CProject> project = engine.MakeProject(unit.Index());

private:
    const int m_message = AddAlarmAction(project->settings.alarms, {.type = ALARM_ACTION_MESSAGE});
    std::mt19937 m_random{static_cast<unsigned>(GetParam())};
    const bool m_isBackedUp = Pick(2);
    const int m_interval = std::array{1, 5, 20}[Pick(3)];
    const TimeValue m_begin = GetLocalTimeSeconds();
    std::map<int, Alarm> m_alarms; ///< by channel number
    int m_scanCount = 0;
    bool m_isAfterPause = false;
};

/// Set ZELK_SEEDS for a longer search.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomAlarms,
                         testing::Range(0, std::max(qEnvironmentVariableIntValue("ZELK_SEEDS"), 20)));

TEST_P(RandomAlarms, DoAsTheirSettingsSay)
{
    Play();
    CompareLog();
}

} // namespace
