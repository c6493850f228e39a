#include "drivers/mx_mw/setup/mx_setup_editing.h"
#include "engine/devices/table/device_types.h"

#include <gtest/gtest.h>

namespace {

using Column = MXColumn;
using enum MXPage;

/// Slot 0 has universal inputs, slot 1 contacts for 24 V, slot 2 relays and slot 3 analog outputs.
class MXEditing : public testing::TestWithParam<DeviceType> {
protected:
    MXEditing()
    {
        setup.deviceType = GetParam();
        const MXModuleKind kinds[] = {MXModuleKind::Universal10, MXModuleKind::DigitalInputs24V,
                                      MXModuleKind::DigitalOutputs, MXModuleKind::AnalogOutputs};
        for (int slot = 0; slot < 4; ++slot)
            setup.modules[slot].code = MXModuleOf(kinds[slot]).code;
        for (const int number : {1, 2, 3, 11, 21, 22, 31, 55})
            setup.channels.push_back({.channel = number});
        setup.mathChannels.resize(1);
        setup.constants = {1.5f};
    }

    QString Set(MXPage page, int row, int column, const QString& value)
    {
        editing->SetCell(page, row, column, value);
        return editing->Cell(page, row, column).text;
    }
    QString Text(MXPage page, int row, int column) const { return editing->Cell(page, row, column).text; }

    MXSetupData setup;
    std::optional<MXSetupEditing> editing;
};

INSTANTIATE_TEST_SUITE_P(, MXEditing, testing::Values(DeviceType::MX100, DeviceType::MW100),
                         [](const auto& info) { return info.param == DeviceType::MX100 ? "MX100" : "MW100"; });

TEST_P(MXEditing, AChannelKeepsWithinItsRange)
{
    editing.emplace(setup);
    ASSERT_EQ(editing->RowCount(Input), 7); // The last slot is empty.
    EXPECT_EQ(Text(Input, 0, Column::SpanMin), "");
    Set(Input, 0, Column::Mode, "Volt");
    EXPECT_EQ(Text(Input, 0, Column::Range), "20mV");
    EXPECT_EQ(Text(Input, 0, Column::SpanMax), "20");
    Set(Input, 0, Column::Mode, "TC");
    Set(Input, 0, Column::Range, "K");
    EXPECT_EQ(Set(Input, 0, Column::SpanMax, "5000"), "1370");
    EXPECT_EQ(Set(Input, 0, Column::SpanMin, "5000"), "-200");

    Set(Input, 0, Column::Scaling, "1");
    EXPECT_EQ(Set(Input, 0, Column::ScaleMin, "-100"), "-100.0");
    EXPECT_EQ(Set(Input, 0, Column::ScaleMax, "100"), "100.0");
    EXPECT_EQ(Set(Input, 0, Column::Decimals, "3"), "2");
    EXPECT_EQ(Set(Input, 0, Column::ScaleMax, "-400"), "300.00");
    EXPECT_EQ(Set(Input, 0, Column::ScaleMin, "400"), "-300.00");
    Set(Input, 0, Column::ScaleMax, "100");
    EXPECT_EQ(Set(Input, 0, Column::Unit, "bar"), "bar");

    // Its alarms lie in the scale.
    Set(Alarms, 0, Column::FirstLevel, "H");
    const int value = Column::FirstLevel + Column::AlarmValue;
    EXPECT_EQ(Set(Alarms, 0, value, "500"), "100");
    EXPECT_EQ(Set(Alarms, 0, value + 1, "1000"), "400");
    EXPECT_EQ(Set(Alarms, 0, value + 1, "-3"), "0");

    Set(Input, 0, Column::Mode, "RRJC");
    EXPECT_FALSE(editing->Cell(Input, 0, Column::Scaling).editable);
    EXPECT_EQ(Set(Input, 0, Column::Reference, "7"), "7");
    Set(Input, 3, Column::Mode, "DI");
    EXPECT_FALSE(editing->Cell(Input, 3, Column::Range).editable);

    // Nothing reaches the setup before.
    EXPECT_FALSE(setup.channels[0].active);
    editing->StoreEdits();
    EXPECT_EQ(setup.channels[0].kind, MXChannelKind::RemoteJunction);
    EXPECT_EQ(setup.channels[0].reference, 7);
    EXPECT_EQ(setup.channels[1], (MXSetupChannelInfo{.channel = 2}));
}

TEST_P(MXEditing, RelaysAndOutputsHaveTheirOwnChoices)
{
    const bool isMW100 = GetParam() == DeviceType::MW100;
    editing.emplace(setup);
    EXPECT_EQ(editing->Cell(Input, 4, Column::Mode).choices.contains("Media"), isMW100);
    Set(Input, 4, Column::Mode, "Alarm");
    Set(Input, 4, Column::Range, "De-Energ/Non-Hold");
    Set(Input, 5, Column::Mode, "ZELK");
    Set(Input, 5, Column::Range, "De-Energize");
    Set(Input, 6, Column::Mode, "Transmit");
    Set(Input, 6, Column::Range, "20 mA");
    Set(Input, 6, Column::Reference, "2");
    EXPECT_EQ(Set(Extras, 6, Column::Preset, "12.5"), "12.5");
    EXPECT_EQ(Set(Extras, 6, Column::Preset, "21"), "12.5");
    Set(Input, 0, Column::Mode, "Volt");
    Set(Alarms, 0, Column::FirstLevel, "L");
    Set(Alarms, 0, Column::FirstLevel + Column::Relays, "21,22");
    editing->StoreEdits();
    EXPECT_TRUE(setup.channels[4].active && setup.channels[4].deEnergize && !setup.channels[4].hold);
    EXPECT_EQ(setup.channels[5].kind, MXChannelKind::ProgramRelay);
    EXPECT_TRUE(setup.channels[5].deEnergize);
    EXPECT_EQ(setup.channels[6].range, 4097);
    EXPECT_EQ(setup.channels[6].preset, 12500);
    EXPECT_EQ(setup.channels[0].alarms[0].relays.size(), isMW100 ? 1 : 2);
}

TEST_P(MXEditing, AColumnGoesToTheMarkedRowsThatHaveIt)
{
    editing.emplace(setup);
    const std::vector<int> all{0, 1, 2, 3, 4, 5, 6};
    EXPECT_FALSE(editing->OfferForColumn(Input, Column::SpanMin, all));
    EXPECT_FALSE(editing->OfferForColumn(Input, Column::Mode, {}));
    editing->SetColumn(Input, Column::Mode, all, "TC");
    EXPECT_EQ(Text(Input, 2, Column::Range), "R");
    EXPECT_EQ(Text(Input, 3, Column::Mode), "Skip");
    editing->SetColumn(Input, Column::Mode, {2, 3}, "DI");
    EXPECT_EQ(Text(Input, 3, Column::Mode), "DI");
    editing->SetColumn(Input, Column::Range, all, "K");
    editing->SetColumn(Input, Column::SpanMin, all, "5000");
    EXPECT_EQ(Text(Input, 1, Column::SpanMin), "1370");
    EXPECT_EQ(Text(Input, 2, Column::SpanMin), "0");
    editing->SetColumn(Alarms, Column::FirstLevel, all, "H");
    EXPECT_EQ(Text(Alarms, 3, Column::FirstLevel), "H");
    EXPECT_EQ(Text(Alarms, 4, Column::FirstLevel), "");
    editing->SetColumn(Constants, Column::Constant, {0}, "2,5");
    EXPECT_EQ(Text(Constants, 0, Column::Constant), "2.5");
}

} // namespace
