#include "drivers/opc_da/opc_da_settings.h"

#include <gtest/gtest.h>

namespace {

QByteArray Written(const OPCDeviceSettings& settings)
{
    LocalLinesWriter writer;
    settings.Write(writer);
    return writer.Bytes();
}

OPCDeviceSettings ReadBack(const QByteArray& lines)
{
    OPCDeviceSettings settings;
    LocalLinesReader reader(lines);
    settings.Read(reader);
    return settings;
}

TEST(OpcDaSettings, HaveTheStoredForm)
{
    OPCDeviceSettings settings;
    settings.access.serverName = "abc";
    settings.access.classId = QByteArray::fromHex("000102030405060708090a0b0c0d0eff");
    settings.readItems = {{.itemId = "T1", .trigger = true}};
    const QByteArray head = "616263\r\n000102030405060708090A0B0C0D0EFF\r\n1,1,0,0\r\n\r\n\r\n5431\r\n0,1,0,0\n";
    const QByteArray definitions = "0,0.000000,0,0.000000,0,0.000000,0,0,0,0,0,0,0\n"
                                   "0.000000,0.000000,0.000000,0.000000,0,0,0,0,0,0\n";
    EXPECT_EQ(Written(settings), head + "7,0,3.0,0,0,0,0\r\n" + definitions);

    settings.access.flags = OPCServerFlag::Remote;
    settings.access.remoteComputer = "pc";
    settings.writeItems = {{.itemId = "S", .dataType = 1}};
    EXPECT_EQ(Written(settings), head + "7,1,3.0,1,0,0,0\r\n53\r\n1,0,0\n" + definitions + "7063\r\n");
}

TEST(OpcDaSettings, SurviveAWriteAndAReadWhole)
{
    OPCDeviceSettings settings;
    settings.access = {.serverName = "Werk; 1,2",
                       .flags = Flags<OPCServerFlag>::FromRaw(0x11),
                       .remoteComputer = "j\u00f6rg",
                       .restartDelay = 12.5};
    settings.scriptFile = "D:\\x.vbs";
    settings.invalidData.overflowEnabled = settings.invalidData.skipInvalidOutputs = true;
    settings.invalidData.overflowValue = 1e-7f;
    settings.readItems = {{.itemId = QString("Kessel.").repeated(60)}, {.itemId = "\u03a9;\r\n", .trigger = true}};
    settings.writeItems = {{.itemId = "A"}, {.itemId = "B", .dataType = 1}};
    const OPCDeviceSettings read = ReadBack(Written(settings));
    EXPECT_EQ(read.access, settings.access);
    EXPECT_EQ(read.readItems, settings.readItems);
    EXPECT_EQ(read.writeItems, settings.writeItems);
    EXPECT_EQ(read.invalidData, settings.invalidData);
    EXPECT_EQ(read.scriptFile, settings.scriptFile);
}

TEST(OpcDaSettings, OlderBlocksReadAsFarAsTheyGo)
{
    const QByteArray classId(32, '0');
    const OPCDeviceSettings first = ReadBack("41\r\n" + classId + "\r\n2,0,0,0\r\n5431\r\n5432\r\n5,9,9,9\r\n");
    EXPECT_EQ(ItemIdsOf(first.readItems), QStringList({"T1", "T2"}));
    EXPECT_TRUE(first.writeItems.empty());
    EXPECT_EQ(first.access, OPCServerAccess{.serverName = "A"});

    const OPCDeviceSettings sixth = ReadBack(
        "41\r\n" + classId + "\r\n1,1,0,0\r\ns.vbs\r\n\r\n5431\r\n0,1,0,0\n6,2,4.5,0\r\n53\r\n54\r\n1,7,0,0,0,0\n");
    EXPECT_EQ(sixth.readItems, (OPCChannels{{.itemId = "T1", .trigger = true}}));
    EXPECT_EQ(ItemIdsOf(sixth.writeItems), QStringList({"S", "T"}));
    EXPECT_EQ(sixth.access.restartDelay, 4.5);
    EXPECT_EQ(sixth.invalidData.overflowValue, 7);
}

TEST(OpcDaSettings, ItemListsTravelThroughTextFiles)
{
    EXPECT_EQ(FormatItemLine({.itemId = "Tank.Level", .dataType = 1}), "Tank.Level;1");
    EXPECT_EQ(ParseItemLines("Tank.Level;1;x\r\n\r\nAlone\n"),
              (OPCChannels{{.itemId = "Tank.Level", .dataType = 1}, {.itemId = "Alone"}}));
}

} // namespace
