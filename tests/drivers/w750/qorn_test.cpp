// The configuration of a QORN controller, from its file to the bytes of the command, and the other commands.

#include "drivers/w750/qorn/qorn_commands.h"
#include "support/scripted_prompts.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr char TwoModules[] = "#ZELK-QORN\n\n\n#MARKER-PRESETS\n2\n1,0.5\n3,2\n#MODULES:\n2\n"
                              "\n#MODULE-ITEMS:\n1,1,0\n\n1,3-5\n3,0,2,1,0,0,0\n3,1,0\n1,7,0\n5,1,0;2,4,0\n0\n"
                              "\n#MODULE-ITEMS:\n2,0,0\n\n9,0,1,2,0,0,0\n0,3,0\n255,0,0\n14,0,0\n0\n"
                              "3,1,1,0,0,0,0\n3,-2.5,0\n0\n";

TEST(QornConfiguration, IsReadWithPresetsModulesAndSteps)
{
    const std::optional<QORNConfiguration> configuration = ParseQornConfiguration(TwoModules);
    ASSERT_TRUE(configuration);
    ASSERT_EQ(configuration->markers.size(), 2U);
    EXPECT_EQ(configuration->markers[1].number, 2);
    EXPECT_EQ(configuration->markers[1].value, 2);
    ASSERT_EQ(configuration->functions.size(), 3U);
    const QORNPLCFunction& gate = configuration->functions[0];
    EXPECT_THAT(gate.steps, ElementsAre(1, 3, 4, 5));
    EXPECT_EQ(gate.inputs[1].type, QornOperand::Wire);
    EXPECT_EQ(gate.inputs[1].value, 7);
    ASSERT_EQ(gate.outputs[0].targets.size(), 2U);
    EXPECT_EQ(gate.outputs[0].targets[1].number, 4);
    EXPECT_EQ(configuration->functions[1].outputs[1].targets[0].type, QornOperand::Step);
    EXPECT_EQ(configuration->functions[2].inputs[0].value, -2.5F);
    EXPECT_TRUE(configuration->functions[2].steps.empty());
}

TEST(QornConfiguration, ATextThatIsNoneOrEndsTooEarlyIsRefused)
{
    const QByteArray text = TwoModules;
    for (const QByteArray& bad :
         {QByteArray(), QByteArray("#ZELK-QORN\n\n\n"), text.mid(1), text.left(text.indexOf("9,0,1,2")),
          QByteArray(text).replace("#MODULES:\n2", "#MODULES:\n999999999")})
        EXPECT_FALSE(ParseQornConfiguration(bad)) << bad.constData();
}

QORNConfiguration OneGate()
{
    const QORNModuleInput one{.value = 1};
    return {.functions = {{.code = 3, .inputs = {one, one}, .outputs = {{{QORNModuleOutputTarget()}}}}}};
}

TEST(QornCommands, TheConfigurationIsSentAsBytes)
{
    QORNConfiguration configuration = OneGate();
    const QByteArray command = MakeQornConfigurationCommand(configuration, {}).value();
    EXPECT_EQ(command[0], 1);
    EXPECT_EQ(command.mid(10).toHex(' ').toUpper(),
              "00 14 03 00 10 00 00 03 00 00 80 3F 03 00 00 80 3F 01 FF 00 00 00");
    configuration.functions[0].steps = {1, 3};
    EXPECT_EQ(MakeQornConfigurationCommand(configuration, {})->mid(12, 5).toHex(), "0302010310");
}

TEST(QornCommands, ANumberThatNeedsMoreThanAByteIsRefused)
{
    const std::function<void(QORNPLCFunction&)> faults[] = {
        [](QORNPLCFunction& gate) {
            gate.outputs[0].targets[0] = {QornOperand::Marker, 300};
        },
        [](QORNPLCFunction& gate) {
            gate.inputs[0] = {QornOperand::Marker, 256};
        },
        [](QORNPLCFunction& gate) {
            gate.inputs[0] = {QornOperand::Marker, -1};
        },
        [](QORNPLCFunction& gate) { gate.instance = 256; },
        [](QORNPLCFunction& gate) { gate.steps = {256}; },
        [](QORNPLCFunction& gate) { gate.steps.assign(256, 1); },
        [](QORNPLCFunction& gate) { gate.outputs[0].targets.resize(130); },
    };
    for (const auto& spoil : faults) {
        QORNConfiguration configuration = OneGate();
        spoil(configuration.functions[0]);
        EXPECT_FALSE(MakeQornConfigurationCommand(configuration, {}));
    }
    QORNConfiguration large = OneGate();
    large.functions.resize(2000, large.functions[0]);
    EXPECT_FALSE(MakeQornConfigurationCommand(large, {}));
}

TEST(QornCommands, TheBackupCommandCarriesItsSettings)
{
    W750DeviceInfo settings;
    EXPECT_EQ(MakeQornBackupCommand(settings, QornBackupAction::Stop).size(), 44);
    settings.ftpUploadServer = "h";
    settings.ftpUploadPort = 0x1234;
    settings.ftpUploadEnabled = settings.markersOnly = true;
    settings.backupFileSize = 6;
    settings.markerCount = 9;
    settings.lowDiskSpaceAction = 1;
    const QByteArray command = MakeQornBackupCommand(settings, QornBackupAction::Start);
    EXPECT_EQ(command.mid(16).toHex(' '),
              "01 06 01 09 00 00 80 3f 01 00 34 12 68 3b 3b 3b 3b 00 01 00 00 00 00 00 00 00 00 00 00");
    EXPECT_EQ(MakeQornBackupCommand(settings, QornBackupAction::TestUpload).mid(16, 2).toHex(), "00ff");
}

TEST(QornCommands, APasswordIsSentWithSwappedPairs)
{
    EXPECT_EQ(MakeQornPasswordCommand("abc", "12345678"), QByteArray("\x03\x03\x08 ba c    21436587", 20));
}

TEST(QornCommands, AnOldControllerIsToldFromANewOne)
{
    const ScriptedPrompts prompts;
    EXPECT_TRUE(CheckQornVersion({.version = 4.4F}, 4.4F));
    EXPECT_FALSE(CheckQornVersion({.version = 4.3F}, 4.4F));
    EXPECT_THAT(prompts.shown, ElementsAre("Minimum required QORN version for the used PLC functions is 4.4!"));
}

} // namespace
