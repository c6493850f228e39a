#include "common/format.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/standard_recorder/ui/std_channel_setup_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "support/ui/dialog_driver.h"

#include "../standard_recorder_rig.h"
#include "engine/devices/table/device_types.h"

#include <QScrollBar>

using testing::Contains;

namespace {

class StdChannelSetups : public StandardRecorderRig {
protected:
    using Dialog = StdChannelSetupDialog;

    StdChannelSetups()
    {
        RegisterAllDriverDialogs();
        Connect(DeviceType::HR2300, StandardRecorder::HR2300);
    }

    /// With so many channels like "SR01,VOLT,2V,0,20000".
    QString MakeSetup(int channels)
    {
        QByteArray file = "HEAD\r\n";
        for (int channel = 1; channel <= channels; ++channel)
            file += FormatBytes("SR%02d,VOLT,2V,0,20000\n", channel);
        WriteTestFile(TestPath("boiler.h23"), file + "SA01,1,OFF\r\n");
        return TestPath("boiler.h23");
    }

    static QString Shown(QWidget& dialog, int row, Dialog::Column column)
    {
        return TextOf(dialog, Dialog::IdOf(row, column));
    }

    DialogDriver windows;
};

TEST_F(StdChannelSetups, SaveWhatTheyShow)
{
    const QString path = MakeSetup(25);
    windows
        .OnDialog([](QWidget& dialog) {
            const auto id = Dialog::IdOf;
            Choose(dialog, id(0, Dialog::InputType), "DELTA");
            EXPECT_EQ(Shown(dialog, 0, Dialog::InputType), "VOLT");
            Choose(dialog, id(1, Dialog::InputType), "TC");
            EXPECT_EQ(Shown(dialog, 1, Dialog::Range), "TYPE-R");
            EXPECT_EQ(Shown(dialog, 1, Dialog::SpanRight), "1760");
            Choose(dialog, id(2, Dialog::InputType), "DELTA");
            Type(dialog, id(0, Dialog::SpanRight), "9");
            Choose(dialog, id(3, Dialog::Mode), "Scaling");
            EXPECT_EQ(Shown(dialog, 0, Dialog::SpanRight), "2") << "corrected";
            Type(dialog, id(3, Dialog::ScaleRight), "100");
            Type(dialog, id(3, Dialog::Unit), "°C");
            auto& scroll = Control<QScrollBar>(dialog, Dialog::IdScrollBar);
            scroll.triggerAction(QAbstractSlider::SliderToMaximum);
            EXPECT_EQ(Shown(dialog, 0, Dialog::ChannelLabel), "16");
            scroll.triggerAction(QAbstractSlider::SliderPageStepSub);
            EXPECT_EQ(Shown(dialog, 9, Dialog::ChannelLabel), "15");
            Choose(dialog, id(9, Dialog::InputType), "SKIP");
            Click(dialog, IdOk);
        })
        .OnMessage("not allowed for first channel")
        .OnMessage("automatically corrected");
    EditSetup(index, path);
    const QByteArrayList lines = ReadTestFile(path).split('\n');
    EXPECT_EQ(lines.size(), 28);
    EXPECT_EQ(lines.first(), "HEAD\r");
    EXPECT_THAT(lines, Contains("SR02,TC,TYPE-R,0,17600"));
    EXPECT_THAT(lines, Contains("SR03,DELTA,01,0,20000"));
    EXPECT_THAT(lines, Contains("SR04,SCALE,VOLT,2V,0,20000,0,100,0,\xE1"
                                "C"));
    EXPECT_THAT(lines, Contains("SR15,SKIP"));
}

TEST_F(StdChannelSetups, TakeOnlyNumbers)
{
    const QString path = MakeSetup(2);
    windows
        .OnDialog([](QWidget& dialog) {
            Type(dialog, Dialog::IdOf(0, Dialog::SpanRight), "1.234,5");
            Type(dialog, Dialog::IdOf(1, Dialog::SpanRight), "1,5");
            Click(dialog, IdOk);
        })
        .OnMessage("automatically corrected");
    EditSetup(index, path);
    EXPECT_THAT(ReadTestFile(path).split('\n'),
                testing::IsSupersetOf({"SR01,VOLT,2V,0,20000", "SR02,VOLT,2V,0,15000"}));
}

TEST_F(StdChannelSetups, SendTheRangesToTheRecorder)
{
    windows.OnDialog([](QWidget& dialog) {
        EXPECT_FALSE(Control<QScrollBar>(dialog, Dialog::IdScrollBar).isVisible());
        Choose(dialog, Dialog::IdOf(1, Dialog::Range), "20V");
        Click(dialog, Dialog::IdSend);
        Click(dialog, IdCancel);
    });
    const QString path = MakeSetup(2);
    const QByteArray before = ReadTestFile(path);
    EditSetup(index, path);
    EXPECT_EQ(ReadTestFile(path), before);
    EXPECT_THAT(recorder.TakeCommands(), Contains("SR02,VOLT,20V,0,2000"));
}

} // namespace
