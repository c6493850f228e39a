#include "drivers/cards/card_family.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const MeasuringChoices Ranges{{"Auto", ":AUTO ON"}, {"1 V", " 1"}};
const MeasuringChoices Times{{"0.1", "0.1"}, {"1", "1"}, {"10", "10"}, {"100", "100"}};
const MeasuringChoices Bands{{"Slow", "3"}, {"Fast", "300"}};

CardFamily MakeFamily(Flags<CardOption> options = {})
{
    return {.models = {{"-----"},
                       {.name = "M1", .channels = 6, .currentInputs = 2},
                       {.name = "M2", .channels = 3, .isScanned = false}},
            .voltageFunctions = {{.name = "SKIP"},
                                 {.name = "DC",
                                  .ranges = Ranges,
                                  .times = Times,
                                  .commands = {{"R{range},(@{n})"},
                                               {"A{average}", [](const CardChannel& c) { return c.averaging != 0; }}}},
                                 {.name = "AC", .ranges = Ranges, .times = Bands, .firstTime = 0},
                                 {.name = "Ohm-4", .times = Times, .isFourWire = true}},
            .currentFunctions = {{.name = "SKIP"}, {.name = "DC-Current", .ranges = Ranges, .times = Times}},
            .options = options,
            .firstTime = 2};
}

std::vector<int> FunctionsOf(const Card& card)
{
    std::vector<int> functions;
    for (const CardChannel& channel : card.channels)
        functions.push_back(channel.function);
    return functions;
}

} // namespace

TEST(CardFamily, MeasuresUsedChannelsInRunsThatStayWithinACard)
{
    const CardFamily family = MakeFamily();
    std::vector<Card> cards{family.MakeCard(0, 1), family.MakeCard(1, 1), family.MakeCard(2, 2)};
    EXPECT_EQ(family.MakeScanRuns(cards), "101:106,201:206");
    cards[0].channels[1].function = 0;
    cards[1].channels[5].function = 0;
    EXPECT_EQ(family.MakeScanRuns(cards), "101,103:106,201:205");
    EXPECT_EQ(family.CountScannedChannels(cards), 10);
    EXPECT_EQ(family.MakeScanRuns({}), "");
}

TEST(CardFamily, CommandsFollowTheChoicesOfTheChannel)
{
    const CardFamily family = MakeFamily();
    EXPECT_THAT(family.MakeCommands({.number = 104, .range = 1, .averaging = 7}), ElementsAre("R 1,(@104)", "A7"));
    EXPECT_THAT(family.MakeCommands({.number = 104}), ElementsAre("R:AUTO ON,(@104)"));
    EXPECT_THAT(family.MakeCommands({.number = 104, .function = 0}), IsEmpty());
}

TEST(CardFamily, SettingsComeBackAndOlderOnesAreCompleted)
{
    for (const Flags<CardOption> options : {Flags<CardOption>(), Flags<CardOption>(CardOption::Delay)}) {
        const CardFamily family = MakeFamily(options);
        Card card = family.MakeCard(0, 1);
        card.counter = {1, 0, 1, 2};
        card.portUse = 3;
        card.channels[2] = {.number = 103, .function = 3, .time = 1, .offsetCompensation = true, .dryCircuit = true};
        options.IsEmpty() ? card.channels[2].averaging = 9 : card.channels[2].delay = 0.25F;
        LocalLinesWriter writer;
        family.WriteCard(writer, card);
        LocalLinesReader reader(writer.Bytes());
        Card read;
        family.ReadCard(reader, 0, read);
        EXPECT_EQ(read, card);
    }

    // Four of six channels, one of them with indexes beyond its lists; then a card without any.
    const CardFamily family = MakeFamily();
    const QByteArray lines =
        "1,4,1,0,0,0,0,0\r\n0,0,0,0\r\n101,1,2,1,8,0,0\r\n102,1,99,-5,0,0,0\r\n103,1,1\r\n104,1,0\r\n"
        "1,0,1,0,0,0,0,0\r\n1,0,0,0\r\n"
        "1,2000000000,0,0\r\n";
    LocalLinesReader reader(lines);
    Card card;
    family.ReadCard(reader, 0, card);
    EXPECT_THAT(FunctionsOf(card), ElementsAre(2, 3, 1, 0, 1, 1));
    EXPECT_EQ(card.channels[0].time, 1);
    EXPECT_EQ(card.channels[1].range, 0);
    EXPECT_TRUE(card.channels[4].isCurrentInput);
    family.ReadCard(reader, 1, card);
    EXPECT_EQ(card, family.MakeCard(1, 1));
    family.ReadCard(reader, 2, card);
    EXPECT_EQ(card.channels.size(), 6);
}

TEST(CardFamily, AFourWireChannelTakesOneOfTheSecondHalf)
{
    const CardFamily family = MakeFamily();
    Card card = family.MakeCard(0, 1);
    EXPECT_FALSE(ChooseFunction(family, card, 2, 3)) << "the third of four voltage inputs";
    EXPECT_TRUE(ChooseFunction(family, card, 1, 3));
    SkipSenseChannels(family, card);
    EXPECT_THAT(FunctionsOf(card), ElementsAre(1, 3, 1, 0, 1, 1));
    EXPECT_TRUE(ChooseFunction(family, card, 0, 2));
    EXPECT_EQ(card.channels[0].time, 0);
}

TEST(CardFamily, InputsAreChannelsThenTotalizerThenDigitalLines)
{
    const CardFamily family = MakeFamily();
    std::vector<Card> cards{{}, family.MakeCard(1, 2)};
    cards[1].counter.enabled = 1;
    cards[1].portUse = 4;
    QStringList names;
    for (const CardInput& input : ListCardInputs(cards))
        names += input.name;
    EXPECT_EQ(names.join(' '), "201 202 203 225 D201 D202 D203 D204 D205 D206 D207 D208");
    EXPECT_EQ(DigitalInputBits(1), 32);
    EXPECT_EQ(DigitalInputBits(5), 0);
    EXPECT_EQ(DigitalInputBits(-1), 0);
    EXPECT_EQ(DigitalOutputBits(2), 8);
}
