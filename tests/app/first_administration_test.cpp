#include "support/ui/user_pages.h"

#include "common/strings/hex_text.h"
#include "engine/settings/users/user_access.h"
#include "features/user_admin/ui/users/admin_page.h"
#include "platform/code_page.h"
#include "support/ui/login_steps.h"
#include "support/ui/running_program.h"

#include <QDirIterator>

namespace {

TEST(FirstAdministration, IsSwitchedOnGetsAUserAndLeavesNoPasswordBehind)
{
    {
        const RunningProgram program;
        DialogDriver user;
        user.OnDialog([](QWidget& sheet) {
                EXPECT_FALSE(GoToPage(sheet, "Users"));
                ASSERT_TRUE(GoToPage(sheet, "Admin"));
                Type(ActivePage(sheet), ConfigAdminPage::IdPassword, "BossWord1");
                Type(ActivePage(sheet), ConfigAdminPage::IdVerification, "BossWord1");
                Click(ActivePage(sheet), ConfigAdminPage::IdAutoLogout);
                Click(sheet, IdOk);
            })
            .OnDialog(LogIn("Administrator", "", "BossWord1"));
        ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
        ASSERT_TRUE(IsAdministrator());

        user.OnDialog([&](QWidget& sheet) {
            user.OnDialog(PressButton("Change settings"));
            ASSERT_TRUE(GoToPage(sheet, "Users"));
            user.OnDialog(EnterText("Lab"));
            UseMenu(sheet, "Users", "Insert &Group...");
            user.OnDialog([](QWidget& dialog) {
                Type(dialog, DialogUserLoginSettings::IdLoginName, "Anna");
                TypeUserPassword(dialog, "AnnaWord1", "AnnaWord1");
                Click(dialog, IdOk);
            });
            UseMenu(sheet, "Lab", "Insert &User...");
            TickRight(sheet, Right::LogEvent);
            Click(sheet, IdOk);
        });
        ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
    }
    EXPECT_THAT(SettingsAudit(),
                testing::ElementsAre("Admininstrator password changed", "Auto logout: Off, 60s (On, 60s)",
                                     "(Users) User/group <Anna> added"));

    ChangeUsers([](UserAdministration& all) { all = {}; });
    ASSERT_TRUE(ReadUserFileAtStartup());
    EXPECT_EQ(GetUserGroupName("Anna"), "Users\1Lab\1");
    EXPECT_TRUE(CheckUserRight(Right::LogEvent, nullptr, QString("Anna")));
    EXPECT_FALSE(CheckUserRight(Right::StopMeasurement, nullptr, QString("Anna")));

    for (QDirIterator files(TestFolder(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); files.hasNext();) {
        const QByteArray content = ReadTestFile(files.next()).toLower();
        for (const QString password : {"BossWord1", "AnnaWord1", "bossword1", "annaword1"}) {
            for (const QByteArray& form : {ToCodePage(password), ToCodePage(password).toHex(), ScrambleToHex(password)})
                EXPECT_FALSE(content.contains(form.toLower())) << files.filePath().toStdString();
        }
    }
}

} // namespace
