#include "features/remote/central/ui/dialog_krs_settings.h"
#include "support/audit_lines.h"
#include "support/test_clock.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"

#include <QScopeGuard>

TEST(KrsSettings, AreReadAndChangedThroughTheServersMailbox)
{
    const TestClock clock;
    DialogDriver user;
    TheAuditTrail().SetActive(true);
    const QString name = QString("/zelk-test-%1").arg(QCoreApplication::applicationPid()), path = "/dev/shm" + name;
    const auto cleanUp = qScopeGuard([&] { QFile::remove(path); });
    const KRSMailbox mailbox(name);
    const auto editWith = [&](const QByteArray& answer) {
        WriteTestFile(path, (QByteArray("\1\0\0\0", 4) + answer).leftJustified(100000, '\0'));
        EditLocalKRSSettings(mailbox);
        const QByteArray block = ReadTestFile(path);
        EXPECT_EQ(block.first(5) + block.mid(50000, 4), QByteArray("\0\0\0\0\0\1\0\0\0", 9));
        return QByteArray(block.constData() + 50004);
    };

    user.OnMessage("KRS not installed on this computer");
    EditLocalKRSSettings(mailbox);
    EXPECT_FALSE(QFile::exists(path));
    EXPECT_EQ(editWith("1,7,52090\n"), "0");
    EXPECT_EQ(editWith(""), "0");

    const QByteArray settings = "0,7,52090\n/opt/krs\n/data\nx\ny\n";
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, DialogKRSSettings::IdProgramPath), "/opt/krs");
        Type(dialog, DialogKRSSettings::IdPort, "1");
        Click(dialog, IdCancel);
    });
    EXPECT_EQ(editWith(settings), "1,7,52090,0,0,0\n/data\nx\ny\n\n\n");
    user.OnDialog([](QWidget& dialog) {
        Type(dialog, DialogKRSSettings::IdPort, "4000");
        Click(dialog, IdOk);
    });
    EXPECT_EQ(editWith(settings), "1,7,4000,0,0,0\n/data\nx\ny\n\n\n");
    EXPECT_THAT(AuditLines(AuditAction::CentralServerChanged),
                testing::ElementsAre("Port: 4000 (52090), data path: /data (/data)"));
}
