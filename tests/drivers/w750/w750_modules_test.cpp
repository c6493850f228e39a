// The row of modules: what the identifiers say, where the values lie, and how the settings are stored.

#include "drivers/kit/local_lines.h"
#include "drivers/w750/w750_driver.h"
#include "drivers/w750/w750_layout.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/table/device_types.h"
#include "support/test_devices.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

W750DeviceInfo WithModules(const std::vector<int>& identifiers)
{
    W750DeviceInfo settings;
    for (const int identifier : identifiers)
        settings.modules.push_back({.identifier = identifier});
    BuildModuleLayout(settings);
    return settings;
}

TEST(W750Modules, AnIdentifierTellsKindAndChannels)
{
    EXPECT_EQ(W750ModuleCatalogue().size(), 121U);
    const std::tuple<int, W750ChannelKind, int> cases[] = {
        {0x8203, W750_KIND_DIGITAL_IN_OUT, 2}, {0x8402, W750_KIND_DIGITAL_OUTPUT, 4},
        {0x8801, W750_KIND_DIGITAL_INPUT, 8},  {999, W750_KIND_UNKNOWN, 0},
        {600, W750_KIND_PASSIVE, 0},           {1415, W750_KIND_DIGITAL_INPUT, 8},
        {494, W750_KIND_POWER_CLAMP, 24},
    };
    for (const auto& [identifier, kind, channels] : cases) {
        const WagoClampInfo type = DescribeW750Module(identifier);
        EXPECT_TRUE(type.kind == kind && type.channelCount == channels) << identifier;
    }
}

TEST(W750Modules, TheLayoutFollowsTheProcessImage)
{
    const W750DeviceInfo mixed = WithModules({467, 0x8401, 550, 0x8402, 493});
    EXPECT_THAT(mixed.moduleOrder, ElementsAre(0, 4, 1, 2, 3));
    EXPECT_THAT((std::array{mixed.inputWords, mixed.outputWords, mixed.inputChannelCount}), ElementsAre(9, 8, 18));
    EXPECT_THAT(
        (std::array{mixed.modules[4].inputOffset, mixed.modules[4].outputOffset, mixed.modules[4].firstChannel}),
        ElementsAre(2, 2, 6));
    EXPECT_EQ(W750ChannelNames(mixed).join(' '), "AI1 AI2 DI1 DI2 DI3 DI4 U1 I1 P1 E1 U2 I2 P2 E2 U3 I3 P3 E3");

    EXPECT_EQ(WithModules({493, 493}).modules[1].channelNames.first(4).join(' '), "U4 I4 P4 E4");
    EXPECT_EQ(WithModules({645, 645}).modules[1].channelNames.join(' '), "Vib3 Cpt3 Peak3 Vib4 Cpt4 Peak4");
    const W750DeviceInfo halves = WithModules({0x8403, 482, 641});
    EXPECT_EQ(halves.modules[0].channelNames.join(' '), "DI1 DI2 DO1 DO2");
    EXPECT_EQ(W750ChannelNames(halves).join(' '), "DI1 DI2 AI1 AI2 DALI1 DALI2 DALI3");

    W750DeviceInfo counter = WithModules({404});
    counter.modules[0].variant = TwoCounters;
    BuildModuleLayout(counter);
    EXPECT_EQ(W750ChannelNames(counter).join(' '), "CI1 CI2");
    counter.markersOnly = counter.mathChannels = true;
    counter.markerCount = 3;
    BuildModuleLayout(counter);
    EXPECT_EQ(W750ChannelNames(counter).first(4).join(' '), "M1 M2 M3 A001");
    EXPECT_EQ(W750ChannelNames(counter).size(), 103);
}

TEST(W750Layout, ScalingsMoveWithTheirModules)
{
    W750DeviceInfo settings;
    settings.modules = {{.identifier = 467}, {.identifier = 454}};
    settings.markerCount = 2;
    BuildModuleLayout(settings);
    for (std::size_t i = 0; i < settings.userScalings.size(); ++i)
        settings.userScalings[i].unit = settings.userScalings[i].name;
    const auto units = [&settings] {
        BuildModuleLayout(settings);
        QStringList texts;
        for (const DeviceScalingInfo& scaling : settings.userScalings)
            texts += scaling.name + '=' + scaling.unit;
        return texts.join(' ');
    };
    settings.modules.insert(settings.modules.begin() + 1, W750ModuleInfo{.identifier = 467});
    EXPECT_EQ(units(), "AI1=AI1 AI2=AI2 AI3= AI4= AI5=AI3 AI6=AI4 M1=M1 M2=M2");
    settings.modules.erase(settings.modules.begin());
    EXPECT_EQ(units(), "AI1= AI2= AI3=AI3 AI4=AI4 M1=M1 M2=M2");
    settings.modules = {{.identifier = 467}, {.identifier = 454}, {.identifier = 467}}; // as after a detection
    EXPECT_EQ(units(), "AI1= AI2= AI3=AI3 AI4=AI4 AI5= AI6= M1=M1 M2=M2");
    settings.markersOnly = true;
    EXPECT_EQ(units(), "M1=M1 M2=M2");
}

class W750Settings : public testing::Test {
protected:
    W750DeviceInfo& Read(const QByteArray& lines)
    {
        DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
        block.bytes = lines;
        ProcessDeviceCommand(nullptr, block);
        return W750Driver::SettingsOf(GetDevice(index));
    }

    TestDevices devices;
    const int index = devices.Add(DeviceType::W750);
};

TEST_F(W750Settings, AreStoredLineByLine)
{
    W750DeviceInfo& settings = W750Driver::SettingsOf(GetDevice(index));
    settings.controllerCode = 881;
    settings.modules = {{.identifier = 467}, {.identifier = 404, .variant = 2, .option = {1, 0}}};
    BuildModuleLayout(settings);
    settings.userScalings[1] = {.name = "AI2", .x1 = 4, .y1 = 20, .x2 = 0, .y2 = 2.5, .decimals = 1, .unit = "bar"};
    settings.outputMarkerKinds.assign(200, W750OutputMarkerKind::None);
    settings.outputMarkerKinds[1] = W750OutputMarkerKind::Analog;
    settings.backupSampleRate = 0.5;
    settings.ftpUploadServer = "10.0.0.1";
    settings.qornPassword = "abc";
    settings.ftpUploadPassword = "xyz";

    const QByteArray section = FormatDeviceLocalConfig(index);
    EXPECT_TRUE(section.startsWith("#LOCAL:\r\n2,881,0,2,200,0,21,0,0,0,0,0,0\n467,0,0,0,0,0,0\n404,2,1,0,0,0,0\n"
                                   "0,0,0,0,2,0,0\n\n4,20,0,2.5,1,0,0\nbar\n0,0,0\n2,0,0\n0,0,0\n"))
        << section.constData();
    EXPECT_TRUE(section.contains("\n\x01QORN\n\n0,0.500000,1,0,1,0,0,0,0,0,0\n"));
    EXPECT_TRUE(section.contains("\n\n\n0,21,0,0,0,0,0,0,0,0,0,0,0,0\n10.0.0.1\n\n"));
    EXPECT_TRUE(section.endsWith(QByteArray(13, '\n')));
    EXPECT_FALSE(section.contains("abc") || section.contains("xyz") || section.contains("pmrx"));

    const QByteArray lines = section.mid(section.indexOf('\n') + 1);
    const W750DeviceInfo& read = Read(lines);
    EXPECT_EQ(FormatDeviceLocalConfig(index), section);
    EXPECT_EQ(read.modules[1].channelNames.join(' '), "CI1");
    EXPECT_EQ(read.qornPassword + read.ftpUploadPassword + read.loginPassword, "abcxyzpmrx");
}

TEST_F(W750Settings, OfARunningMeasurementTakeOverTheLoginsThatAnotherProgramChanged)
{
    W750DeviceInfo& settings = W750Driver::SettingsOf(GetDevice(index));
    settings.modules = {{.identifier = 467}};
    W750DeviceInfo changed;
    changed.loginPassword = "new";
    changed.qornPassword = "secret";
    GetDevice(index).inUse = true;
    Read(FormatLocalLines(changed));
    GetDevice(index).inUse = false;
    EXPECT_EQ(settings.loginPassword + settings.qornPassword, "newsecret");
    EXPECT_EQ(settings.modules.size(), 1U);
}

TEST_F(W750Settings, OfAnOlderVersionKeepTheDefaultsOfWhatTheyLack)
{
    const W750DeviceInfo& settings = Read("2,352,0,0,3,0,1\n400,0,0,0\n0x,\n1,0,0\n2,0,0\n7,0,0\n");
    EXPECT_EQ(settings.modules.size(), 2U);
    EXPECT_EQ(settings.controllerCode, 352);
    EXPECT_TRUE(settings.mathChannels);
    EXPECT_EQ(settings.outputMarkerKinds.size(), 128U);
    EXPECT_EQ(settings.outputMarkerKinds[1], W750OutputMarkerKind::Analog);
    EXPECT_EQ(settings.ftpPort, 21);
    EXPECT_EQ(settings.loginUser, "admin");
}

} // namespace
