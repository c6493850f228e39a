#include "drivers/opc_ua/opc_ua_channel_lists.h"
#include "drivers/opc_ua/opc_ua_settings.h"
#include "drivers/opc_ua/opc_ua_tags.h"

#include <gtest/gtest.h>

namespace {

QByteArray Written(const OPCUADeviceInfo& settings)
{
    LocalLinesWriter writer;
    settings.Write(writer);
    return writer.Bytes();
}

OPCUADeviceInfo ReadBack(const QByteArray& lines)
{
    OPCUADeviceInfo settings;
    LocalLinesReader reader(lines);
    settings.Read(reader);
    return settings;
}

TEST(OpcUaSettings, HaveTheStoredForm)
{
    OPCUADeviceInfo settings;
    settings.access.serverUrl = "u";
    settings.scriptFile = "a.vbs";
    settings.readChannels = {{.namespaceIndex = 2,
                              .name = "abc",
                              .tag = "T",
                              .trigger = true,
                              .nodeId = {0, 85u},
                              .rawHigh = 10,
                              .scaledHigh = 1e-7,
                              .unit = "V"}};
    settings.writeChannels = {{.name = "W", .outputKind = 1}};
    const QByteArray marks = "0,1000000015047466219876688855040.000000,0,1000000015047466219876688855040.000000,"
                             "0,1000000015047466219876688855040.000000,0,0,0,0,0,0,0\n";
    const QByteArray outputs = "0.000000,0.000000,0.000000,0.000000,0,0,0,0,0,0\n";
    const QByteArray lines = Written(settings);
    const qsizetype script = lines.indexOf("a.vbs");
    EXPECT_EQ(lines.first(script), "75\r\n1,1,1,0,30,0,0,0,0,0,0,0\r\n");
    const qsizetype channels = lines.indexOf("2,0,1,0,0,");
    EXPECT_EQ(lines.sliced(channels), "2,0,1,0,0,0.000000,10.000000,0.000000,9.9999999999999995e-08,2,0,0,0,0\n" +
                                          marks +
                                          "616263\r\n54\r\n56\r\n693D3835\r\n\n\n\n\n"
                                          "1,0,0,0,0,0\n" +
                                          outputs + "57\r\n\r\n\r\n\n\n\n\n" + marks + outputs);
    EXPECT_TRUE(lines.sliced(script, channels - script).endsWith("\r\n\r\n\r\n\r\n\r\n\r\n"));
}

TEST(OpcUaSettings, ChannelsOutliveANamespaceThatTheServerLacksForAWhile)
{
    OPCUADeviceInfo settings;
    settings.readChannels = {{.namespaceIndex = 2, .tag = "Oven", .nodeId = {2, 7u}},
                             {.namespaceIndex = 2, .tag = "Kiln", .nodeId = {3, 7u}}};
    settings.writeChannels = {{.nodeId = {1, 7u}}};
    const struct {
        const char* namespaces;
        std::pair<int, int> places;
    } cases[] = {
        {"ua server oven kiln", {2, 3}},
        {"ua server kiln", {3, 2}},
        {"ua server", {2, 3}},
        {"ua server mill kiln oven", {4, 3}},
        {"ua renamed kiln mill stove", {4, 2}}, // the same on a renamed computer
    };
    for (const auto& [namespaces, places] : cases) {
        FollowNamespaces(QString(namespaces).split(' '), settings);
        const OPCUAChannels& channels = settings.readChannels;
        EXPECT_EQ(channels[0].nodeId.namespaceIndex, places.first) << namespaces;
        EXPECT_EQ(channels[1].nodeId.namespaceIndex, places.second) << namespaces;
        EXPECT_EQ(channels[1].namespaceIndex, places.first);
        EXPECT_EQ(settings.writeChannels[0].nodeId.namespaceIndex, 1) << "the server's own";
        EXPECT_EQ(channels[0].nodeId.identifier, opcua::NodeId::Identifier(7u));
    }
}

TEST(OpcUaSettings, SurviveAWriteAndAReadWhole)
{
    OPCUADeviceInfo settings;
    settings.access = {"opc.tcp://h:4840", OPCUALoginMethod::UserName, "j\u00f6rg", "gr\u00fcn; 7", 5};
    settings.reservedWord = 3;
    settings.scriptFile = "D:\\x.vbs";
    settings.namespaces = {"http://x/UA/", "", "urn:\u03a9"};
    settings.invalidData.errorEnabled = settings.invalidData.skipInvalidOutputs = true;
    settings.invalidData.errorValue = -0.1f;
    settings.readChannels = {
        {.namespaceIndex = 1, .name = "A", .tag = "Zeile \u03a9\\T;1", .nodeId = {3, QString("x;y")}},
        {.name = "B", .arrayDimensions = 1, .arrayLength = 12, .rawLow = 1.0 / 3, .decimals = 5}};
    settings.writeChannels = {{.namespaceIndex = 4, .name = "C", .tag = "Q", .nodeId = {1, QByteArray("\0\xFF", 2)}}};
    const OPCUADeviceInfo read = ReadBack(Written(settings));
    EXPECT_EQ(read.access, settings.access);
    EXPECT_EQ(read.namespaces, settings.namespaces);
    EXPECT_EQ(read.readChannels, settings.readChannels);
    EXPECT_EQ(read.writeChannels, settings.writeChannels);
    EXPECT_EQ(read.invalidData, settings.invalidData);
    EXPECT_EQ(Written(read), Written(settings));
    EXPECT_EQ(read.ChannelNames().size(), 13);
    EXPECT_EQ(read.ChannelNames().last(), "B_11");
}

TEST(OpcUaSettings, NodeIdsHaveTheirFourForms)
{
    using opcua::NodeId;
    for (const char* text : {"i=85", "ns=2;i=4294967295", "s=", "ns=65535;s=a;b=c",
                             "ns=1;b=AP8=", "ns=1;g=72962b91-fa75-4ae6-8d28-b404dc7daf63"})
        EXPECT_EQ(NodeId::Parse(QString(text)).ToString(), text);
    EXPECT_EQ(NodeId::Parse(u"ns=1;g=72962B91-FA75-4AE6-8D28-B404DC7DAF63"),
              NodeId::Parse(u"ns=1;g=72962b91-fa75-4ae6-8d28-b404dc7daf63"));
    for (const char* text : {"", "i=", "i=-1", "i=4294967296", "x=1", "ns=1", "ns=;i=1", "ns=70000;i=1", "g=12", "b=?"})
        EXPECT_TRUE(NodeId::Parse(QString(text)).IsNull()) << text;
}

TEST(OpcUaSettings, ChannelListsTravelThroughTextFiles)
{
    EXPECT_EQ(FormatChannelLine({.namespaceIndex = 2, .name = "T1", .tag = "Line1\\Temp"}), "T1;Line1\\Temp;0;2");
    const OPCUAChannels read = ParseChannelLines("T1;Line1\\Temp;1;2;x\r\nAlone\r\n\r\nN;T\n");
    ASSERT_EQ(read.size(), 4u);
    EXPECT_EQ(read[0], (OPCUAChannelInfo{.namespaceIndex = 2, .name = "T1", .tag = "Line1\\Temp", .outputKind = 1}));
    EXPECT_EQ(read[1], (OPCUAChannelInfo{.name = "1", .tag = "Alone"}));
    EXPECT_EQ(read[2], (OPCUAChannelInfo{.name = "2"}));
    EXPECT_EQ(read[3], (OPCUAChannelInfo{.name = "N", .tag = "T"}));
}

TEST(OpcUaSettings, NewChannelsGetTheNextNumbersAndNoTagTwice)
{
    const OPCUAChannels present{{.name = "1", .tag = "a"}, {.name = "Pump", .tag = "b"}, {.name = "7", .tag = "c"}};
    const OPCUAChannels named = NameNewChannels(present, {{.tag = "b"}, {.tag = "d"}, {.tag = "e"}, {.tag = "d"}});
    ASSERT_EQ(named.size(), 2u);
    EXPECT_EQ(named[0].name + named[0].tag + named[1].name + named[1].tag, "8d9e");
}

} // namespace
