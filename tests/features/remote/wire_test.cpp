#include "common/system/program_folders.h"
#include "features/remote/wire/payload_reader.h"
#include "features/remote/wire/peer_path.h"
#include "features/remote/wire/remote_frame.h"
#include "features/remote/wire/remote_records.h"

#include <QDir>

#include <gtest/gtest.h>

namespace {

using Step = FrameReader::Step;

TEST(RemoteFrame, ArrivesWholeFromSingleBytesBehindABadHeader)
{
    const QUuid guid("{01020304-0506-0708-090a-0b0c0d0e0f10}");
    const QByteArray bytes = EncodeFrame({.code = 104, .check = PayloadCheck("abc"), .guid = guid, .p6 = -2}, "abc");
    EXPECT_EQ(bytes.first(28).toHex(), "9965ff0168000000574900000403020106050807090a0b0c0d0e0f10");

    QByteArray spoiled = EncodeFrame({.code = 3});
    spoiled[12] = 1;
    FrameReader reader;
    RemoteFrame frame;
    reader.Append(spoiled);
    EXPECT_EQ(reader.Next(frame), Step::BadHeader);
    for (const char& byte : bytes) {
        EXPECT_EQ(reader.Next(frame), Step::NeedMore);
        reader.Append({&byte, 1});
    }
    ASSERT_EQ(reader.Next(frame), Step::Frame);
    EXPECT_EQ(frame.header.guid, guid);
    EXPECT_EQ(frame.header.p6, -2);
    EXPECT_EQ(frame.payload, "abc");
}

TEST(RemoteFrame, AnExtendedOneIsCheckedAndALongOneRefused)
{
    const QByteArray payload(5000, 'x');
    FrameReader reader({.acceptsExtended = true, .maxPayload = 1000});
    RemoteFrame frame;
    reader.Append(EncodeExtendedFrame({.code = 17}, payload) + EncodeFrame({.code = 16}, payload).first(50));
    ASSERT_EQ(reader.Next(frame), Step::Frame);
    EXPECT_EQ(PlainPayload(frame), payload);
    frame.payload[9] = 'y';
    EXPECT_FALSE(PlainPayload(frame));
    EXPECT_EQ(reader.Next(frame), Step::Oversized);
}

TEST(PayloadReader, KeepsEmptyFieldsAndRefusesWhatIsMissing)
{
    PayloadReader reader(QByteArrayView("1,2\na\t\tb\t\0hidden", 16));
    int first = 0;
    int second = 0;
    reader.Numbers(first, second);
    EXPECT_EQ(second, 2);
    EXPECT_EQ(reader.Lines('\t'), (QStringList{"a", "", "b"}));
    EXPECT_EQ(reader.Line(), "");
    EXPECT_THROW(reader.Int(), BadPayload);
    EXPECT_THROW(reader.Get<double>(), BadPayload);
    EXPECT_THROW(reader.CheckedCount(8), BadPayload);
}

TEST(RemoteRecords, NamesInAnyAlphabetFitTheirFields)
{
    AlarmMessageInfo alarm{.type = ALARM_TYPE_H, .tag = "Θερμοκρασία λέβητα °C", .comment = QString(60, u'é')};
    alarm.message = QString(60, u'Ж');
    const AlarmMessageInfo received = DecodeAlarmList(EncodeAlarmList({alarm})).at(0);
    EXPECT_EQ(received.tag, alarm.tag);
    EXPECT_EQ(received.comment, QString(50, u'é'));
    EXPECT_EQ(received.message, QString(24, u'Ж'));

    const ZServProjectInfo info{.projectPath = "/home/γιώργος/Έγγραφα/Μετρήσεις/Εργοστάσιο/Γραμμή παραγωγής 2.pro"};
    const QByteArray bytes = EncodeProjectInfo(info);
    PayloadReader reader(bytes);
    EXPECT_EQ(ReadProjectInfo(reader).projectPath, info.projectPath);
}

TEST(PeerPath, RelativeOnesStayBelowTheProjectsFolder)
{
    ProgramFolders folders;
    folders.projects = QDir::tempPath() + "/projects";
    SetProgramFolders(folders);
    EXPECT_EQ(PeerProjectPath("sub\\a.PRO"), folders.projects + "/sub/a.PRO");
    EXPECT_EQ(PeerProjectPath("/plant/a.pro"), "/plant/a.pro");
    for (const char* path : {"..\\a.pro", "sub/../../a.pro", "a.txt", "/etc/passwd", "*.pro", "a\n.pro"})
        EXPECT_FALSE(PeerProjectPath(path)) << path;
    EXPECT_FALSE(LiesInFolder(folders.projects + "2/a.pro", folders.projects));
}

} // namespace
