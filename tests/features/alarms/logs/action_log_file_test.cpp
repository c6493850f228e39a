#include "features/alarms/logs/action_log_file.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "support/qt_printers.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

TEST(ActionLogFile, ReadingSkipsDamagedRecordsAndFindsTheNext)
{
    const TestClock clock(1715000000);
    ProgramFolders folders;
    folders.work = TestFolder();
    SetProgramFolders(folders);
    const QString path = GetActionLogFileName(GetLocalTimeSeconds());
    EnsureDirectoryExists(path, true);
    for (const char* message : {"a\n1", "b\r2", "c 3", "d 4"})
        ActionLogFile().SaveAlarmActionLog(
            {ActionLogKind::Email, ActionLogStatus::EmailSenderRefused, 7.5, "Kiln", message});
    const QByteArray sound = ReadFileToBuffer(path);
    constexpr int Size = 48;

    const ActionLogRecord first = ReadActionLog(path)->records.at(0);
    EXPECT_EQ(first.time, 7.5);
    EXPECT_EQ(first.source + ActionKindText(first), "KilnEmail");
    EXPECT_EQ(ActionStatusText(first), "Sender address was not accepted by email server");
    EXPECT_EQ(ActionStatusText({.status = ActionLogStatus{200}}), "200");

    const std::tuple<QByteArray, QString, bool> cases[] = {
        {sound, "a 1b 2c 3d 4", false},
        {QByteArray(sound).replace("b\r2", "b\r3"), "a 1c 3d 4", true},
        {QByteArray(sound).insert(Size, QByteArray(17, 'x')), "a 1b 2c 3d 4", true},
        {sound.left(2 * Size - 1) + sound.mid(2 * Size), "a 1c 3d 4", true},
        {sound.chopped(1), "a 1b 2c 3", true},
        {sound.left(3 * Size + 39), "a 1b 2c 3", false},
        {QByteArray(2000, 'U'), "", true},
    };
    for (const auto& [bytes, messages, damaged] : cases) {
        WriteWholeFile(path, bytes);
        const ActionLogContent content = ReadActionLog(path).value();
        QString read;
        for (const ActionLogRecord& record : content.records)
            read += record.message;
        EXPECT_EQ(std::pair(read, content.damaged), std::pair(messages, damaged));
    }
}
