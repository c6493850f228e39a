#include "engine/devices/table/device_gaps.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_type_table.h"
#include "support/test_devices.h"

#include <gtest/gtest.h>

namespace {

TEST(DeviceTypes, EveryTypeIsFoundAgainByItsDisplayName)
{
    for (int code = 1; code <= 192; ++code) {
        const auto type = static_cast<DeviceType>(code);
        ASSERT_EQ(GetDeviceTypeInfo(type).type, type);
        const DeviceId expected{type, IsMathDeviceType(type) ? 0 : 12};
        EXPECT_EQ(ParseDeviceName(GetDeviceName(type, 12)), expected) << code;
    }
    EXPECT_EQ(GetDeviceName(DeviceType{67}, 3), "MODBUS - 3");
    EXPECT_EQ(GetDeviceName(DeviceType{188}, 1), "MATHSAVE");
    EXPECT_EQ(GetDeviceName(DeviceType{-5}, 1), " - 1");
    EXPECT_EQ(FindDeviceTypeByName("dx100p"), DeviceType{88});
    EXPECT_EQ(FindDeviceTypeByName(""), DeviceType::None);
    EXPECT_EQ(GetDeviceFamily(DeviceType::GM10), DeviceType::GX20);
    EXPECT_TRUE(IsThermalCameraType(DeviceType::A325));
}

TEST(DeviceTypes, AModelIsLikeItsFamilyButForWhatItsRowSays)
{
    using enum DeviceType;
    EXPECT_STREQ(GetDevicePictureName(GP10), "instrument-recorder");
    EXPECT_STREQ(GetDevicePictureName(GM10), "instrument-module");
    EXPECT_EQ(GetDefaultChannelCount(WT2030), 72);
    EXPECT_EQ(GetDefaultChannelCount(WT2010), 25);
    EXPECT_TRUE(CanTransferSetupOf(MV100));
    EXPECT_FALSE(CanTransferSetupOf(DX100P));
    EXPECT_FALSE(HasDeviceTrait(DAQ970A, DeviceTrait::EditablePort));
    // One whose row says nothing, and one that has none.
    EXPECT_TRUE(CanCopyDeviceType(MQTT) && !HasFixedChannelCount(MQTT));
    EXPECT_FALSE(CanCopyDeviceType(DeviceType{199}));
}

TEST(DeviceTable, PrefersTheFirstActiveMatchAndElseTakesTheLastInactive)
{
    TestDevices devices;
    EXPECT_EQ(FindDevice(DeviceType::MATH, 1), NoDevice);
    for (int index = 0; index < 4; ++index) {
        DeviceInterfaceData& device = GetDevice(devices.Add(DeviceType::GSCTRL));
        SetDeviceIdentity(device, {DeviceType::GSCTRL, 7});
        device.serial = "S1";
        device.active = index == 1 || index == 2;
    }
    EXPECT_EQ(FindDeviceByName("gs-ctrl - 7"), 1);
    EXPECT_EQ(FindDeviceBySerial("S1"), 1);
    GetDevice(1).active = GetDevice(2).active = false;
    EXPECT_EQ(FindDevice(DeviceType::GSCTRL, 7), 3);
    EXPECT_EQ(FindDevice(DeviceType::GSCTRL, 8), NoDevice);
    EXPECT_EQ(FindDeviceBySerial(""), NoDevice);
    EXPECT_EQ(FindDeviceByName("MATHSAVE"), MathDeviceIndex);
}

TEST(ScanRecords, HoldTimeStatusAndFloatAndNeverOverrun)
{
    DeviceScans scans;
    AllocateScanRecords(scans, 2, 2);
    const ScanRecord first = GetScanRecord(scans, 0);
    SetScanTime(first, 1.0);
    SetScanValue(first, 1, ValueStatus::Overflow, -2.0f);
    SetScanValue(first, 2, ValueStatus::Valid, 9);
    SetScanValue(first, -1, ValueStatus::Valid, 9);
    EXPECT_EQ(QByteArrayView(scans.scanValues).toByteArray().toHex(), "000000000000f03f040000000002000000c0"
                                                                      "000000000000000004000000000400000000");
    EXPECT_TRUE(GetScanRecord(scans, 2).empty());
    EXPECT_EQ(GetScanValue(first, 2).status, ValueStatus::NoData);
}

TEST(DeviceGaps, AreKeptInOrderOfTheirDueTime)
{
    TestDevices devices;
    const int index = devices.Add(DeviceType::TR7);
    const DeviceGapInfo late{.deviceIndex = index, .start = 1, .end = 2.5, .sortTime = 90};
    const DeviceGapInfo early{.deviceIndex = index, .sortTime = 30};
    QueueDeviceGap(late);
    QueueDeviceGap(early);
    EXPECT_EQ(QueuedDeviceGaps().at(0).id, early.id);
    EXPECT_EQ(GetDevice(index).gapCount, 2);

    EXPECT_TRUE(RemoveDeviceGapById(early.id));
    EXPECT_FALSE(RemoveDeviceGapById(early.id));
    EXPECT_EQ(GetDevice(index).firstGapTime, 90);
    EXPECT_EQ(ListDeviceGaps().value(0).replace('\x01', '|'),
              "0|1.000000|2.500000|90.000000|0|" + QString::number(late.id));
}

} // namespace
