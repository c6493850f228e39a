#include "common/files/folders.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/ui/standard_dialogs.h"
#include "drivers/ui/driver_dialog_list.h"
#include "drivers/wt/ui/wt1600_list_ctrl.h"
#include "drivers/wt/ui/wt_setup_dialogs.h"
#include "drivers/wt/wt_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/wired_devices.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "toolkit/dialogs/select_lines_dialog.h"

#include "../power_meter.h"
#include "engine/devices/table/device_types.h"

#include <QHeaderView>

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class WTDialogs : public testing::Test {
protected:
    WTDialogs()
    {
        RegisterAllDriverDialogs();
        UseTestFolderForProgram();
        SetTempDirectory(TestFolder());
    }

    QString MakeSetup(DeviceType type, const QByteArray& data) const
    {
        const QString path = TestPath("setup.wt");
        EXPECT_TRUE(WriteDeviceSetupFile(path, type, data));
        return path;
    }

    static QByteArray DataOf(const QString& path)
    {
        const QByteArray content = ReadTestFile(path);
        return FindDeviceSetupData(content).value_or("").toByteArray();
    }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
};

TEST_F(WTDialogs, AMeterIsTestedAndStoredWithItsLogin)
{
    PowerMeter meter;
    Vxi11Server server([&meter](const QByteArray& message) { return meter.Answer(message); });
    const int index = engine.devices.Add(DeviceType::WT500);
    GetDevice(index).interfaceType = InterfaceType::ETHERNET;
    GetDevice(index).netAddress = TcpPeer::Address;
    user.OnDialog([](QWidget& dialog) {
        Type(dialog, StandardDeviceDialog::IdLogin, "joe");
        Click(dialog, StandardDeviceDialog::IdHarmonics);
        Choose(dialog, StandardDeviceDialog::IdHarmonicOrder, "7");
        Click(dialog, StandardDeviceDialog::IdTest);
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(EditDeviceSettings(index));
    ASSERT_EQ(prompts.shown.size(), 1);
    EXPECT_TRUE(prompts.shown[0].contains("Connection to device is OK!"));
    EXPECT_EQ(GetDevice(index).channels, 255 + 64 * 9);
    EXPECT_EQ(WTDriver::SettingsOf(GetDevice(index)).user, "joe");
}

TEST_F(WTDialogs, ItemsAreEditedByCellAndByColumn)
{
    const QString path =
        MakeSetup(DeviceType::WT5000, "ITEM1 URMS,1\nITEM2 NONE\nITEM3 NEWFUNC,9,Q\nITEM4 DU1,SIGMC\nITEM5 UK,7,499\n");
    const int index = engine.devices.Add(DeviceType::WT5000);
    prompts.choices = {9, 2};
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "WT5000 Setup (Standard) : setup");
        auto& list = Control<XListCtrl>(dialog, DialogWT1600Setup::IdList);
        const auto row = [&list](int each) {
            return list.GetCellText(each, 1) + "/" + list.GetCellText(each, 2) + "/" + list.GetCellText(each, 3);
        };
        EXPECT_EQ(row(0) + " " + row(1) + " " + row(2) + " " + row(3) + " " + row(4),
                  "URMS/1/ NONE// NEWFUNC/9/Q DU1/SIGMC/ UK/7/499");
        EXPECT_EQ(list.GetCellInfo(3, 2)->choices->entries, (QStringList{"SIGMA", "SIGMB", "SIGMC"}));
        // The function of the marked rows, and then their element.
        for (const int marked : {1, 3})
            list.SetCellCheck(marked, 0, 1);
        const auto clickHeading = [&list](int column) {
            QHeaderView& header = *list.horizontalHeader();
            QTest::mouseClick(header.viewport(), Qt::LeftButton, {},
                              {header.sectionViewportPosition(column) + 20, header.height() / 2});
        };
        clickHeading(1);
        clickHeading(2);
        EXPECT_EQ(row(1) + " " + row(3), "IRMN/3/ IRMN/3/");
        Click(dialog, IdOk);
    });
    EditSetup(index, path);
    EXPECT_EQ(DataOf(path), "ITEM1 URMS,1\nITEM2 IRMN,3\nITEM3 NEWFUNC,9,Q\nITEM4 IRMN,3\nITEM5 UK,7,499\n");
}

TEST_F(WTDialogs, TheFunctionsOfAnOlderMeterAreEditedAndSent)
{
    PtyPeer line(9);
    std::mutex mutex;
    QByteArrayList sent;
    line.Serve([&](const QByteArray& request) -> QByteArray {
        const std::scoped_lock lock(mutex);
        if (request.startsWith("OF"))
            sent += request.trimmed();
        return request.startsWith("\033S") ? "ER00\r\n" : "";
    });
    const int index = WireToCom(engine.devices.Add(DeviceType::WT230), 9);
    GetDevice(index).timeout = 1;
    const QString path = MakeSetup(DeviceType::WT230, "MODEL\r\nEND\r\nOF1,1,2\r\nOF2,99,3\r\n");
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, WTSetupDialog::FunctionIds[0]), "Volt (V)");
        EXPECT_EQ(TextOf(dialog, WTSetupDialog::ElementIds[0]), "2");
        Choose(dialog, WTSetupDialog::FunctionIds[2], "Peak current (A)");
        Click(dialog, WTSetupDialog::IdSendRanges);
        Click(dialog, IdOk);
    });
    EditSetup(index, path);
    const QByteArray functions = "OF1,1,2\r\nOF2,99,3\r\nOF3,13,1\r\nOF4,0,1\r\n";
    EXPECT_TRUE(DataOf(path).startsWith("MODEL\r\nEND\r\n" + functions)) << DataOf(path).constData();
    const std::scoped_lock lock(mutex);
    EXPECT_EQ(sent.size(), 14);
    EXPECT_EQ(sent.value(2), "OF3,13,1");
}

TEST_F(WTDialogs, EditsOutliveAFailedSave)
{
    const int index = engine.devices.Add(DeviceType::WT230);
    const QString path = MakeSetup(DeviceType::WT230, "END\r\nOF1,1,1\r\n");
    user.OnDialog([&path](QWidget& dialog) {
        Choose(dialog, WTSetupDialog::FunctionIds[0], "Power (W)");
        QFile::remove(path);
        QDir().mkpath(path);
        Click(dialog, IdOk);
    });
    user.OnDialog([&path](QWidget& dialog) {
        QDir().rmdir(path);
        Click(dialog, IdOk);
    });
    EditSetup(index, path);
    EXPECT_EQ(prompts.shown.size(), 1);
    EXPECT_TRUE(DataOf(path).startsWith("END\r\nOF1,3,1\r\n"));
}

} // namespace
