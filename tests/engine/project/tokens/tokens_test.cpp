#include "common/connector.h"
#include "common/strings/hex_text.h"
#include "engine/hooks/batch_files.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/tokens/text_tokens.h"
#include "engine/project/tokens/variables.h"
#include "support/test_clock.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

namespace {

class TextTokens : public testing::Test {
protected:
    QString Expanded(QString text) const
    {
        EvaluateTextTokens(text, project.get(), "3");
        return text;
    }

    void Check(std::initializer_list<std::pair<const char*, const char*>> cases) const
    {
        for (const auto& [text, expected] : cases)
            EXPECT_EQ(Expanded(text), expected) << text;
    }

    void Set(const QString& name, const QString& text) { SetVariable(*project, name, {VariableType::Text, text}); }

    const TimeValue ten = MakeTimeValue({.day = 17, .month = 5, .year = 2024, .hour = 10});
    TestClock clock;
    std::shared_ptr<CProject> project = MakeTestProject();
};

TEST_F(TextTokens, WithoutAProject)
{
    QString text = "5$$";
    EXPECT_FALSE(EvaluateTextTokens(text, nullptr));
    EXPECT_EQ(text, "5$");
    project.reset();
    Check({{"$date $Time$PN$LUN", "24.12.2024 13:05:09"}, {"$XYZ$CO$", "$XYZ$CO$"}, {"$$DATE", "$DATE"}});
}

TEST_F(TextTokens, OfTheProjectAndItsChannels)
{
    ProjectDescription& description = project->settings.description;
    description.enterprise = "Acme";
    description.comments[2] = "third";
    description.commentTitles[99] = "last";
    description.additionalInfo = QStringList{"", "a\tb\tc"};
    project->settings.userColumns[11] = {UserColumnType::CheckBox, 50, "Checked", {}};
    project->recorded.fileRange = {ten, ten + 100 * 3600 + 61.9};
    project->scanDevices.emplace_back().serialNumber = "S7";
    Channel& channel = project->channels[1];
    channel.settings.decimals = 1;
    channel.run.current = {0, 2.5};
    SetTestAlarm(channel, 1, ALARM_TYPE_L, "3");
    channel.run.levels[1].active = true;
    project->statistics.holders[0] = {ten, ten + 60, 0,
                                      0,   12,       {{.minimum = ValueNotSet}, {.minimum = 1.25f, .mean = 2}}};

    Check({
        {"$PN/$co/$DATE", "Plant/Acme/24.12.2024"},
        {"$XYZ $PI(3", "Z (3"},
        {"5 $ each, 7$/t, $PN", "5 $ each, 7$/t, Plant"},
        {"$PS|$PD", "17.05.2024 10:00:00|100h 01m 01s"},
        {"$PI3 $PI(3)$PI(0)$PI(101) $PIT(100)", "third third last"},
        {"$PX(2,3)|$PX(2)|$PX(2,5)|$PX2|$SN(1)$SN(2)", "c|a b c||a b c|S7"},
        {"$UC12 $UH(12) $UC12(1)$UC16(1)$UC12(4)$UC3!", "Checked Checked Off!"},
        {"$T(2) $M(2) $U(2)$C(2)$M(9)$M(1)", "Tag 2 2.5 V  -----  "}, // the first was never measured
        {"$A(2) $A(2,1)$A(1)", "L2 L"},
        {"$SSD$SET $SBC", "17.05.2024 10:01:00 12"},
        {"$S2MIN $S2F2MIN $S2FAMEAN $S1MIN$S3MAX$S2FOO", "1.2500 1.25 2.0 OO"},
    });
}

TEST_F(TextTokens, OfTheBatch)
{
    struct Files : BatchFiles {
        StoredBatch batch;
        StoredBatch BatchOf(const CProject&) override { return batch; }
    } files;
    const Connection<BatchFiles> connection(files);
    files.batch.startTime = ten;
    files.batch.lotNumber = "L1";
    files.batch.inputs = {{"Mass", "4 kg"}};
    files.batch.signatures = {{ScrambleToHex("QA"), ten, ScrambleToHex("Ann"), {}, {}, true},
                              {ScrambleToHex("Boss"), 0, ScrambleToHex("Bob"), {}, {}, false}};
    project->settings.importInfo.batchName = "imported";
    Check({
        {"$BN $BL $BI(1)=$BV(1)$BV(2)$BE$BD", "imported L1 Mass=4 kg"},
        {"$BXD1 $BXS1 $BXU1 $BXA1", "QA Signed Ann Not accepted"},
        {"$BXD2 $BXS2$BXU2$BXA2$BXS3", "Boss Not signed"},
    });
    files.batch.endTime = ten + 7384;
    Check({{"$BD", "02h 03m 04s"}});
}

TEST_F(TextTokens, VariablesAreExpandedInTurnButNotForEver)
{
    Set("Line3", "on $DATE");
    Set("self", "x$PV(self)");
    Set("many", QString("$PV(many)").repeated(50));
    Check({{"$PV(LINE#)$PV(none)", "on 24.12.2024"}, {"$PV(self) $PN", "xxxxxxxx Plant"}, {"$PV(many)$PN", "Plant"}});
    EXPECT_EQ(Expanded(QString("$PN").repeated(2000)), QString("Plant").repeated(2000));
}

TEST(ProjectVariableList, NamesMatchInAnyCase)
{
    const auto project = MakeTestProject();
    EXPECT_FALSE(SetVariable(*project, "", {VariableType::Int32, 1}));
    EXPECT_TRUE(SetVariable(*project, "Line", {VariableType::Int32, 1}));
    EXPECT_FALSE(SetVariable(*project, "LINE", {VariableType::Int32, 2}, VariableFlag::Stored));
    ASSERT_EQ(project->variables.list.size(), 1u);
    EXPECT_EQ(project->variables.list[0].name, "Line");
    EXPECT_EQ(project->variables.list[0].flags, VariableFlag::Stored);
    EXPECT_EQ(VariableToString(*GetVariable(*project, "line")), "2");
    RemoveVariable(*project, "lINE");
    EXPECT_FALSE(GetVariable(*project, "Line"));
}

} // namespace
