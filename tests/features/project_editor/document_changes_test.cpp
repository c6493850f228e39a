// What others change in a project while its configuration is open, and what the user changes there: both are saved.

#include "engine/audit/audit_trail.h"
#include "engine/project/change/alarm_level_changes.h"
#include "engine/project/tokens/variables.h"
#include "engine/settings/program/settings.h"
#include "support/recording_plant.h"

namespace {

/// One setting, and how to tell that it was changed.
struct Setting {
    std::string name;
    std::function<void(CProject&)> change;
    std::function<bool(CProject&)> isChanged;
};

template <class Get>
Setting Of(const char* name, Get get, std::remove_cvref_t<std::invoke_result_t<Get, CProject&>> value)
{
    return {name, [=](CProject& project) { get(project) = value; },
            [=](CProject& project) { return get(project) == value; }};
}

#define PROJECT_SETTING(member, value)                                                                                 \
    Of(                                                                                                                \
        #member, [](CProject & project) -> auto& { return project.settings.member; }, value)
/// The first input, which others are inserted above.
#define CHANNEL_SETTING(member, value)                                                                                 \
    Of(                                                                                                                \
        #member, [](CProject & project) -> auto& { return FindChannelById(project, 1)->settings.member; }, value)

/// At most one of those that are edited together, as the fields of a time span are.
std::vector<Setting> AllSettings()
{
    return {
        PROJECT_SETTING(customMode, 3),
        PROJECT_SETTING(password, "secret"),
        PROJECT_SETTING(fileFlags, 4),
        PROJECT_SETTING(owners.creatorName, "Ada"),
        PROJECT_SETTING(description.enterprise, "Works"),
        PROJECT_SETTING(description.operatorName, "Bob"),
        PROJECT_SETTING(description.comments[0], "Lot 7"),
        PROJECT_SETTING(description.comments[1], "Lot 8"),
        PROJECT_SETTING(description.additionalInfo, QStringList{"Batch\t4"}),
        PROJECT_SETTING(timeSync.hourOffset, 2),
        PROJECT_SETTING(autoStart.time, 1e9),
        PROJECT_SETTING(autoStop.time, 2e9),
        PROJECT_SETTING(autoStopDuration.hours, 5),
        PROJECT_SETTING(autoStopScans.count, 7),
        PROJECT_SETTING(external.startInput, "Door"),
        PROJECT_SETTING(triggers[0].threshold, 8),
        PROJECT_SETTING(triggers[0].fired, true),
        PROJECT_SETTING(pretriggerInterval, 9),
        PROJECT_SETTING(format.blockCrc, false),
        PROJECT_SETTING(reduction.partialAmount, 50),
        PROJECT_SETTING(autoFile.sizeLimitMegabytes, 300),
        PROJECT_SETTING(longTermBuffer.scanDivisor, 10),
        PROJECT_SETTING(secondCopy.path, "/copy"),
        PROJECT_SETTING(measurementStarts.keep, true),
        PROJECT_SETTING(electronicRecords.destinationFolder, "/batches"),
        PROJECT_SETTING(electronicRecords.signingLevels, 2),
        PROJECT_SETTING(cloudConnection, 1),
        PROJECT_SETTING(sqlTableName, "kiln"),
        PROJECT_SETTING(aliases, (std::vector<IdentifierInfo>{{"PI", "3.14"}})),
        PROJECT_SETTING(userCurves[0].showInTrend, true),
        PROJECT_SETTING(userCurves[0].name, "Ramp"),
        PROJECT_SETTING(alarms.defaultAlarmComments, QStringList{"Seen"}),
        PROJECT_SETTING(alarms.userAlarmLevelsText, "1-4"),
        PROJECT_SETTING(groupManager.variableWidth, 150),
        PROJECT_SETTING(tripLines[0].value, 11),
        PROJECT_SETTING(tripLines[0].active, false),
        PROJECT_SETTING(userColors[1], 12),
        PROJECT_SETTING(defaultPrintLayouts[2], "Wide"),
        PROJECT_SETTING(onlineLayout.reference, "Shift"),
        PROJECT_SETTING(offlineLayout.reference, "Report"),
        PROJECT_SETTING(presetTimes.offlineFromEnd, true),
        PROJECT_SETTING(columns[3].width, 130),
        PROJECT_SETTING(userColumns[2].name, "Room"),
        PROJECT_SETTING(tagManagement.updateAutomatically, true),
        CHANNEL_SETTING(zeroCorrection, ZeroCorrection::RawData),
        CHANNEL_SETTING(dataMode, DataMode::Hold),
        CHANNEL_SETTING(color, 14),
        CHANNEL_SETTING(displayHigh, 150),
        CHANNEL_SETTING(displayLow, -150),
        CHANNEL_SETTING(decimals, 2),
        CHANNEL_SETTING(marker, 3),
        CHANNEL_SETTING(savingType, SavingType::DeadBand),
        CHANNEL_SETTING(savingValue, 16),
        CHANNEL_SETTING(type, ChannelType::Integrator),
        CHANNEL_SETTING(integratorMaximum, 17),
        CHANNEL_SETTING(lineWidth, 4),
        CHANNEL_SETTING(numberFormat, NumberFormat::Exponent3),
        CHANNEL_SETTING(unit, "bar"),
        CHANNEL_SETTING(tag, "Kiln"),
        CHANNEL_SETTING(comment, "Top"),
        CHANNEL_SETTING(formula, "5*2"),
        CHANNEL_SETTING(outputs[1].outputName, "Valve"),
        CHANNEL_SETTING(outputs[2].deadBand, 18),
        CHANNEL_SETTING(alarmAnalogOutputs[0].outputName, "Horn"),
        CHANNEL_SETTING(userColumns[1].text, "Hall 2"),
        CHANNEL_SETTING(sqlColumnName, "kiln_top"),
        CHANNEL_SETTING(deviceSerial, "S19"),
        CHANNEL_SETTING(levels[2].enabled, true),
        CHANNEL_SETTING(levels[2].type, ALARM_TYPE_L),
        CHANNEL_SETTING(levels[2].valueText, "20"),
        CHANNEL_SETTING(levels[2].delayText, "21"),
        CHANNEL_SETTING(levels[2].hysteresis, 22),
        CHANNEL_SETTING(levels[2].priority, 7),
        CHANNEL_SETTING(levels[2].colour, 23),
        CHANNEL_SETTING(levels[2].ackOutputName, "Lamp"),
        CHANNEL_SETTING(levels[2].ackOutputDuration, 24),
        CHANNEL_SETTING(levels[2].infolinkPath, "/help"),
        CHANNEL_SETTING(levels[2].ackDelayText, "25"),
        CHANNEL_SETTING(levels[2].alarmGroups, 26),
        CHANNEL_SETTING(levels[2].extendedDelay.delaySeconds, 27),
    };
}

class DocumentChanges : public RecordingPlant {
protected:
    DocumentChanges() { GiveEntries(); }

    void GiveEntries()
    {
        project->settings.triggers.resize(1);
        project->settings.tripLines.resize(1);
        project->settings.userCurves.resize(1);
    }
};

} // namespace

TEST_F(DocumentChanges, EverySettingThatOthersChangeMeanwhileIsSavedWithThoseOfTheUser)
{
    const std::vector<Setting> settings = AllSettings();
    for (const std::size_t usersOwn : {0, 1}) {
        project = engine.MakeProject(meter.Index());
        GiveEntries();
        ASSERT_TRUE(Edit([&](ConfigSession& session) {
            for (std::size_t place = 0; place < settings.size(); ++place) {
                CProject& changed = place % 2 == usersOwn ? *session.editProject : *project;
                EXPECT_FALSE(settings[place].isChanged(changed)) << settings[place].name;
                settings[place].change(changed);
            }
            InsertChannels(session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
        })) << user.shown.join('\n').toStdString();
        for (std::size_t place = 0; place < settings.size(); ++place)
            EXPECT_TRUE(settings[place].isChanged(*project))
                << settings[place].name << (place % 2 == usersOwn ? " of the user" : " of others");
    }
}

TEST_F(DocumentChanges, ChannelsThatOthersNameMeanwhileAreFoundAfterAnInsertion)
{
    ASSERT_TRUE(Edit([&](ConfigSession& session) {
        InsertChannels(session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
        session.editProject->settings.tripLines[0].value = 7;
        project->settings.tripLines[0].reference = 2;
        project->settings.triggers[0].channelNumber = 2;
        project->settings.aliases = {{"IN", "X2"}};
        project->channels[0].settings.formula = "X1+X2";
        project->channels[0].settings.levels[0].valueText = "M2";
    }));
    const ProjectSettings& settings = project->settings;
    EXPECT_EQ(settings.tripLines.at(0).reference, 3);
    EXPECT_EQ(settings.tripLines.at(0).value, 7);
    EXPECT_EQ(settings.triggers.at(0).channelNumber, 3);
    EXPECT_EQ(settings.aliases.at(0).replacement, "X3");
    EXPECT_EQ(project->channels[1].settings.formula, "X2+X3");
    EXPECT_EQ(project->channels[1].settings.levels[0].valueText, "M3");
}

TEST_F(DocumentChanges, WhatTheUserAndOthersBothChangeIsTheUsers)
{
    ASSERT_TRUE(Edit([&](ConfigSession& session) {
        for (CProject* changed : {project.get(), session.editProject.get()}) {
            const QString who = changed == project.get() ? "script" : "user";
            changed->channels[0].settings.tag = who;
            changed->settings.description.comments[0] = who;
        }
    }));
    EXPECT_EQ(project->channels[0].settings.tag, "user");
    EXPECT_EQ(project->settings.description.comments[0], "user");
}

TEST_F(DocumentChanges, TheUserCanSetBackWhatAScriptHasChangedInTheOpenWindow)
{
    ASSERT_TRUE(Edit([&](ConfigSession& session) {
        AlarmLevelSettings& edited = session.Channels()[0].settings.levels[0];
        const QString former = edited.valueText;
        ASSERT_TRUE(ApiSetChannelAlarmValue({*project, 1, 0}, 1, -1, "80"));
        ASSERT_EQ(std::exchange(edited.valueText, former), "80");
    }));
    EXPECT_EQ(project->channels[0].settings.levels[0].valueText, "0");
    EXPECT_TRUE(project->channels[0].settings.levels[0].enabled);
}

TEST_F(DocumentChanges, ThousandsOfChannelsKeepWhatOthersChangeMeanwhile)
{
    for (int count = 0; count < ManyChannels; ++count)
        AddTestMathChannel(*project, "X1");
    ASSERT_TRUE(Edit([&](ConfigSession& session) {
        InsertChannels(session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
        session.Channels()[900].settings.tag = "User's";
        project->channels[899].settings.color = 14;
        project->channels[500].settings.formula = "X2";
        AddTestMathChannel(*project, "X2");
        AddTestMathChannel(*project, "X1+M1003").settings.tag = "Script's";
    })) << user.shown.join('\n').toStdString();
    ASSERT_EQ(project->channels.Count(), ManyChannels + 5);
    EXPECT_EQ(project->channels[900].settings.tag, "User's");
    EXPECT_EQ(project->channels[900].settings.color, 14);
    EXPECT_EQ(project->channels[501].settings.formula, "X3");
    EXPECT_EQ(project->channels[502].settings.formula, "X2");
    EXPECT_EQ(project->channels[ManyChannels + 4].settings.tag, "Script's");
    EXPECT_EQ(project->channels[ManyChannels + 4].settings.formula, "X2+M1004");
}

TEST_F(DocumentChanges, AChosenReferenceMeasurementStaysWhenAnotherOfTheSameCommentIsMadeMeanwhile)
{
    InitScanDevices(*project);
    ZeroMeasurementSettings& references = project->settings.zeroMeasurement;
    references = {.selected = 0, .records = {{1, "Cold"}, {2, "Cold"}}};
    ASSERT_TRUE(Edit([&](ConfigSession& session) {
        session.editProject->settings.zeroMeasurement.selected = 1;
        references.records.push_back({3, "Cold"});
        references.selected = 2;
    })) << user.shown.join('\n').toStdString();
    EXPECT_EQ(references.selected, 1);
}

TEST_F(DocumentChanges, WhatIsChangedWhileTheUserTypesTheCommentForTheAuditTrailStays)
{
    struct SlowUser : ScriptedPrompts {
        explicit SlowUser(CProject& project) : document(project) {}
        std::optional<QString> Input(const InputPrompt&) override
        {
            document.channels[0].settings.tag = "Script's";
            document.channels[2].settings.formula = "X2";
            return "New range";
        }
        CProject& document;
    };
    AddTestMathChannel(*project, "X1");
    Start();
    TheAuditTrail().SetActive(true);
    ChangeSettings(
        [](BaseConfigInfo& settings) { settings.auditTrailFlags.Set(AuditTrailFlag::CommentAfterProjectChange); });
    SlowUser slow(*project);
    ASSERT_TRUE(Edit([](ConfigSession& session) { session.Channels()[1].settings.tag = "User's"; }));
    EXPECT_EQ(project->channels[0].settings.tag, "Script's");
    EXPECT_EQ(project->channels[1].settings.tag, "User's");
    EXPECT_EQ(project->channels[2].settings.formula, "X2");
    Stop();
}

TEST_F(DocumentChanges, WhatIsChangedAfterASaveThatFailedStays)
{
    const auto session = OpenConfigSession(*project);
    session->Channels()[0].settings.tag = "user";
    InsertChannels(*session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
    const QString path = project->files.path;
    SetProjectPath(*project, TestPath("missing/plant.pro"));
    EXPECT_EQ(CommitConfiguration(*session), CommitResult::NotWritten);
    SetProjectPath(*project, path);
    EXPECT_EQ(project->channels[1].settings.tag, "user");
    project->channels[1].settings.tag = "script";
    InsertChannels(*session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
    EXPECT_EQ(CommitConfiguration(*session), CommitResult::Saved);
    CloseConfigSession(*session);
    EXPECT_EQ(project->channels[2].settings.tag, "script");
}

TEST_F(DocumentChanges, WhatIsChangedBetweenTwoAttemptsToSaveStays)
{
    const auto session = OpenConfigSession(*project);
    ChannelSettings& edited = session->Channels()[0].settings;
    const double high = std::exchange(edited.displayHigh, edited.displayLow);
    project->channels[0].settings.tag = "first";
    EXPECT_EQ(CommitConfiguration(*session), CommitResult::Refused);
    edited.displayHigh = high;
    project->channels[0].settings.tag = "second";
    EXPECT_EQ(CommitConfiguration(*session), CommitResult::Saved);
    CloseConfigSession(*session);
    EXPECT_EQ(project->channels[0].settings.tag, "second");
}

TEST_F(DocumentChanges, ChannelsVariablesAndDeviceChecksOfTheProjectOutliveAnOpenConfiguration)
{
    constexpr Flags Both{VariableFlag::Stored, VariableFlag::TakenOver};
    const auto number = [](int value) { return VariableValue{VariableType::Int32, value}; };
    InitScanDevices(*project);
    for (const char* name : {"Lot", "Shift"})
        SetVariable(*project, name, number(1), Both);
    ASSERT_TRUE(Edit([&](ConfigSession& session) {
        InsertChannels(session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
        AddTestMathChannel(*project, "5").settings.tag = "Script's";
        SetVariable(*project, "Lot", number(2), Both);
        SetVariable(*session.editProject, "Shift", number(3), Both);
        project->scanDevices.at(0).identification = "Meter, checked";
    }));
    ASSERT_EQ(project->channels.Count(), 4);
    EXPECT_EQ(project->channels[3].settings.tag, "Script's");
    EXPECT_EQ(GetVariable(*project, "Lot"), number(2));
    EXPECT_EQ(GetVariable(*project, "Shift"), number(3));
    EXPECT_EQ(project->scanDevices.at(0).identification, "Meter, checked");
}
