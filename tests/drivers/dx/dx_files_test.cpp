#include "drivers/dx/dx_memory.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/opened_device.h"
#include "dx_rig.h"

#include <QCoreApplication>

#include <random>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

QByteArray SomeBytes(int count)
{
    std::mt19937 random(count);
    QByteArray bytes(count, 0);
    std::ranges::generate(bytes, [&random] { return static_cast<char>(random()); });
    return bytes;
}

/// "Internal memory/Display files/0001" and so on.
QStringList PathsOf(const std::vector<MemoryFolder>& folders, const QString& parent = {})
{
    QStringList paths;
    for (const MemoryFolder& folder : folders) {
        paths += PathsOf(folder.folders, parent + folder.name + '/');
        for (const MemoryFile& file : folder.files)
            paths += parent + folder.name + '/' + file.name + file.extension;
    }
    return paths;
}

class DXFiles : public DXRig {
protected:
    std::optional<std::vector<MemoryFolder>> List(DXMemory& memory) const
    {
        BusyWindow window({}, 1);
        return memory.List(window);
    }
};

TEST_F(DXFiles, TheOlderModelsNumberTheirFiles)
{
    line = std::make_unique<PtyPeer>(ComNumber);
    recorder.output = "Serial";
    const QByteArray display = SomeBytes(1000);
    recorder.model = "CX1000";
    recorder.directories = {
        {"MI DIR,DISPLAY", {"No. Name", " 1 X", "01 12241305 9k", "02 12241306 9k", "End"}},
        {"MI DIR,EVENT", {"No. Name", "01 12241305"}},
        {"MO DIR,TLOG", {"No. Name"}},
        {"ME DIR,/", {"DATA0    <DIR>  24/12/24", "LOG      CSV <DIR>", "X.TXT"}},
        {"ME DIR,/DATA0/*.*", {".        <DIR>", "00000001CDS  9", "0000002 CEV  9", "  9 Kbyte free"}},
        {"ME DIR,/LOG.CSV/*.*", {}},
    };
    recorder.directories["MI DIR,DISPLAY"].remove(1);
    recorder.files = {{"MI GET,DISPLAY,2,FILE", display}, {"ME GET,/DATA0/0000002.CEV", ""}};
    Connect();
    const OpenedDevice opened(index);
    DXMemory memory(index);
    ASSERT_TRUE(memory.CheckOutput());
    const auto listed = List(memory).value();
    EXPECT_THAT(PathsOf(listed),
                ElementsAre("Internal memory/Display files/12241305.CDS", "Internal memory/Display files/12241306.CDS",
                            "Internal memory/Event files/12241305.CEV",
                            "External memory/Display files/DATA0/00000001.CDS",
                            "External memory/Event files/DATA0/0000002.CEV"));
    EXPECT_EQ(memory.DXReceiveFile(listed[0].folders[0].files[1], TestPath("a.CDS")), FileTransfer::Complete);
    EXPECT_EQ(ReadTestFile(TestPath("a.CDS")), display);
    EXPECT_EQ(memory.DXReceiveFile(listed[1].folders[1].folders[0].files[0], TestPath("b.CEV")),
              FileTransfer::Complete);
    EXPECT_EQ(ReadTestFile(TestPath("b.CEV")), "");
    // Refused, so that nothing of it stays.
    EXPECT_EQ(memory.DXReceiveFile(listed[0].folders[0].files[0], TestPath("c.CDS")), FileTransfer::Refused);
    EXPECT_FALSE(QFile::exists(TestPath("c.CDS")));
    EXPECT_THAT(user.shown, ElementsAre("E1 002 Unknown command"));
}

TEST_F(DXFiles, TheLargeModelsHaveAFileSystem)
{
    const auto line = [](const QByteArray& name) { return QByteArray("0001 24/12/24 13:05:09 12345 ") + name; };
    recorder.directories = {
        {"ME DIR,/MEM0/DATA/*.DAD", {line("000001_Boiler house.DAD   ")}},
        {"ME DIR,/DRV0/", {"24/12/24 <DIR> DATA0", "24/12/24 <DIR> A folder"}},
        {"ME DIR,/DRV0/DATA0/*.*", {line("../../evil.DAD"), line("b.DSE")}},
        {"ME DIR,/DRV0/A folder/*.*", {}},
    };
    recorder.answers = {{"ME DIR,/MEM0/DATA/*.DS", "E1 214 No file\r\n"}, {"ME DIR,/MEM0/DATA/*.DAE", "E1 214\r\n"}};
    recorder.files = {{"ME GET,/MEM0/DATA/000001_Boiler house.DAD", SomeBytes(250)}};
    Connect();
    const OpenedDevice opened(index);
    DXMemory memory(index);
    const auto listed = List(memory).value();
    EXPECT_THAT(PathsOf(listed), ElementsAre("Internal memory/Display files/000001_Boiler house.DAD",
                                             "External memory/Display files/DATA0/../../evil.DAD",
                                             "External memory/Event files/DATA0/b.DSE"));
    const MemoryFile& file = listed[0].folders[0].files[0];
    EXPECT_EQ(memory.DXReceiveFile(file, TestPath("a.DAD")), FileTransfer::Complete);
    EXPECT_EQ(memory.DXReceiveFile(file, TestPath("none/a.DAD")), FileTransfer::NotStored);
    EXPECT_EQ(ReadTestFile(TestPath("a.DAD")), SomeBytes(250));

    for (const char* head : {"7fffffff01000000", "ffffffff81000000"}) {
        Edit([&](DXRecorder& each) { each.answers["ME GET"] = "EB\r\n" + QByteArray::fromHex(head) + "ab"; });
        EXPECT_EQ(memory.DXReceiveFile(file, TestPath("b.DAD")), FileTransfer::Silent) << head;
        EXPECT_FALSE(QFile::exists(TestPath("b.DAD")));
    }
    EXPECT_THAT(user.shown, IsEmpty());
}

const QByteArray WholeSetup = "UA\r\nEU\r\nSB01\r\nES\r\nSR001,VOLT\r\nST001,Boiler  \r\nST002,\r\nSC1\r\n";

class DXSetups : public DXRig {
protected:
    QByteArrayList SendSetup(const QByteArray& setup, RequestResult part)
    {
        WriteTestFile(TestPath("sent.pdl"), setup);
        user.files = {{TestPath("sent.pdl")}};
        user.answers = {part};
        recorder.TakeCommands();
        status = Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status;
        return recorder.TakeCommands({"PS", "DS1", "SB", "SR001", "ST", "SC", "XE", "UD", "TL"});
    }

    DeviceStatus status = {};
};

TEST_F(DXSetups, GoOutAndBackInTheirParts)
{
    recorder.setup = WholeSetup;
    recorder.state = 0;
    Connect();
    user.files = {{TestPath("received.pdl")}};
    ASSERT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_EXPORT)).status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(ReadTestFile(TestPath("received.pdl")), WholeSetup);
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_ITEMS)).status, DEV_STATUS_CONTINUE);
    EXPECT_THAT(device().setupItems, ElementsAre("Boiler", ""));

    const QByteArrayList standard = {"SR001,VOLT", "ST001,Boiler  ", "ST002,", "SC1", "UD0"};
    const QByteArrayList stop = {"PS1", "TL1"};
    const QByteArrayList base = {"DS1", "SB01", "XE STORE"};
    EXPECT_EQ(SendSetup(WholeSetup, REQ_NO), stop + base);
    EXPECT_EQ(SendSetup(WholeSetup, REQ_ALTERNATIVE), stop + standard);
    EXPECT_EQ(SendSetup(WholeSetup, REQ_YES), stop + base + standard);
    EXPECT_EQ(status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(SendSetup(WholeSetup, REQ_CANCEL), QByteArrayList());
    EXPECT_EQ(status, DEV_STATUS_CANCELLED);
    EXPECT_EQ(SendSetup("SC1\r\n", REQ_YES), stop + QByteArrayList{"SC1"});
    EXPECT_EQ(SendSetup("ES\r\nSC1\r\n", REQ_YES), stop + QByteArrayList({"SC1", "UD0"}));
    EXPECT_THAT(SendSetup("ES\r\nSC1\r\n", REQ_NO), IsEmpty()) << "it has no base part, and the recorder goes on";
    EXPECT_EQ(status, DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.filter("SC1").isEmpty());

    Edit([](DXRecorder& each) {
        each.answers = {{"SC1", "E1 211 Not equipped\r\n"}, {"FE 4", "EB\r\n\x7f\xff\xff\xff\1\1\1\1"}};
    });
    SendSetup("SC1\r\n", REQ_YES);
    EXPECT_TRUE(user.shown.join('\n').contains("sent.pdl")) << "the user learns of rejected lines";
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_EXPORT)).status, DEV_STATUS_EXCEPTION);
}

TEST_F(DXSetups, ACancelledBasePartIsNotStoredAndARecordingGoesOn)
{
    recorder.state = DXRecorder::Recording;
    Connect();
    user.cancelAtPercent = 1;
    WriteTestFile(TestPath("sent.pdl"), WholeSetup);
    user.files = {{TestPath("sent.pdl")}};
    user.answers = {REQ_CONFIRMED, REQ_NO};
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status, DEV_STATUS_CANCELLED);
    EXPECT_FALSE(recorder.TakeCommands().contains("XE STORE"));
    EXPECT_EQ(recorder.state, DXRecorder::Recording);

    Settings().administrator = true;
    Edit([](DXRecorder& each) { each.userLevel = 'U'; });
    user.shown.clear();
    EXPECT_THAT(SendSetup(WholeSetup, REQ_YES), IsEmpty());
    EXPECT_TRUE(user.shown.join('\n').contains("administrator level"));
}

TEST_F(DXSetups, AnEditTakesBackWhatTheMakersProgramHasWritten)
{
    Connect();
    ChangeSettings([](auto& settings) { settings.folders.dxSetupProgram = TestFolder(); });
    DeviceCommandBlock block(DEV_CMD_SETUP_EDIT);
    block.deviceType = device().type;
    block.fileName = TestPath("boiler.da2");
    WriteTestFile(block.fileName, "ZELK Setup file\nDevice:\nDX2000\nsetup data:\nSC1\r\n");
    EXPECT_EQ(Send(block).status, DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.join('\n').contains("DXADVConfigE.exe"));

    WriteTestFile(TestPath("DXADVConfigE.exe"), "#!/bin/sh\n[ \"$1\" = /PWH=0 ] && printf SC2 >> \"$2\"\n");
    QFile::setPermissions(TestPath("DXADVConfigE.exe"), QFile::ReadOwner | QFile::ExeOwner);
    EXPECT_EQ(Send(block).status, DEV_STATUS_CANCELLED);
    EXPECT_TRUE(Eventually([] {
        QCoreApplication::processEvents();
        return TheExternalEdit().externalState == ExternalEditState::None;
    }));
    EXPECT_EQ(ReadTestFile(block.fileName), "ZELK Setup file\nDevice:\nDX2000\nsetup data:\nSC1\r\nSC2");
}

} // namespace
