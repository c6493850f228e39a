#include "drivers/mx_mw/setup/mx_setup_row.h"
#include "engine/devices/table/device_types.h"

#include <gtest/gtest.h>

namespace {

using Kind = MXModuleKind;

MXSetupChannelInfo Saved(const MXSetupChannelInfo& channel, Kind module, DeviceType type = DeviceType::MW100)
{
    MXSetupChannelInfo saved = channel;
    MXStoreSetupRow(MXMakeSetupRow(channel, module), type, saved);
    return saved;
}

TEST(MXSetupRow, ASaveWithoutEditsChangesNothing)
{
    MXSetupChannelInfo channel;
    channel.active = true;
    channel.kind = MXChannelKind::Difference;
    channel.range = 3; // 2V
    channel.spanLow = -19999;
    channel.spanHigh = 20000;
    channel.alarms[0] = {1, 29, 28, {31}};
    channel.alarms[3] = {2, -11500, -11400, {}};
    for (int decimals = 0; decimals <= 4; ++decimals) {
        channel.isScaled = decimals != 4;
        channel.unit = channel.isScaled ? "bar" : "";
        channel.scaleDecimals = decimals;
        for (int value = -30000; value <= 30000; value += 7) {
            channel.scaleLow = channel.alarms[1].value = value;
            channel.alarms[1].release = value - 3;
            ASSERT_EQ(Saved(channel, Kind::Universal4), channel) << decimals << ' ' << value;
        }
    }

    MXSetupChannelInfo relay;
    relay.active = true;
    relay.kind = MXChannelKind::AlarmRelay;
    relay.hold = true;
    EXPECT_EQ(Saved(relay, Kind::DigitalOutputs), relay);
    relay.active = false;
    relay.kind = MXChannelKind::Unknown;
    EXPECT_EQ(Saved(relay, Kind::DigitalOutputs), relay);

    MXSetupChannelInfo output;
    output.active = true;
    output.kind = MXChannelKind::ProgramOutput;
    output.range = 4097;
    output.spanLow = 4000;
    output.preset = 12345;
    EXPECT_EQ(Saved(output, Kind::AnalogOutputs), output);

    MXSetupChannelInfo foreign;
    foreign.active = true;
    foreign.foreignLine = "SR001,NEW,1";
    EXPECT_EQ(Saved(foreign, Kind::Universal4), foreign);
}

TEST(MXSetupRow, LevelsAreCutButNotByARoundingError)
{
    EXPECT_EQ(MXToLevel(0.29, 2), 29);
    EXPECT_EQ(MXToLevel(-0.29, 2), -29);
    EXPECT_EQ(MXToLevel(1.239, 2), 123);
    EXPECT_EQ(MXToLevel(1e300, 4), std::numeric_limits<int>::max());
}

TEST(MXSetupRow, RangeCodesOfEveryModuleAreReadBack)
{
    for (int kind = 1; kind < MXModuleKindCount; ++kind) {
        const auto module = static_cast<Kind>(kind);
        EXPECT_EQ(MXFindModule(MXModuleOf(module).code), module);
        for (const MXMode mode : MXModes(module)) {
            for (int range = 0; mode != MXMode::Skip && range < std::ssize(MXRanges(mode, module)); ++range) {
                MXSetupRow row;
                row.module = module;
                row.mode = mode;
                row.range = range;
                MXSetupChannelInfo channel;
                MXStoreSetupRow(row, DeviceType::MX100, channel);
                const MXSetupRow read = MXMakeSetupRow(channel, module);
                EXPECT_TRUE(read.mode == mode && read.range == range) << kind << ' ' << MXModeName(mode) << range;
            }
        }
    }
    const std::tuple<Kind, int, int> contacts[] = {
        {Kind::DigitalInputs5V, 259, 260}, {Kind::DigitalInputs24V, 261, 257},
        {Kind::Universal10, 256, 258},     {Kind::Vtd, 256, 258},
        {Kind::Universal4, 256, 257},      {Kind::FourWire, 256, 257}};
    for (const auto& [module, level, contact] : contacts) {
        EXPECT_EQ(MXRangeCode(module, MXMode::DigitalInput, 0), level);
        EXPECT_EQ(MXRangeCode(module, MXMode::DigitalInput, 1), contact);
    }
    EXPECT_EQ(MXRangeCode(Kind::AnalogOutputs, MXMode::Program, 1), 4097);
    EXPECT_EQ(MXRangeCode(Kind::Universal4, MXMode::RemoteJunction, 3), 512 + 3);
}

} // namespace
