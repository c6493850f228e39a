#include "features/settings_sheet/settings_report.h"

#include "common/strings/mask_passwords.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/users.h"
#include "features/settings_sheet/setting_texts.h"

#include <gtest/gtest.h>

namespace {

TEST(SettingsReport, PasswordsOfConnectionsAreMasked)
{
    const std::pair<const char*, const char*> cases[] = {
        {"PlantDsn", "PlantDsn"},
        {"UID=a;pwd=b c;Port=1", "UID=a;pwd=***;Port=1"},
        {"Password = {a;b}};c};UID=d", "Password =***;UID=d"},
        {"PWD=\"a;b\";SSLPassword='c;d'", "PWD=***;SSLPassword=***"},
        {"PWD={open;ended", "PWD=***"},
        {"https://me:p@ss@host:8080/a@b", "https://me:***@host:8080/a@b"},
        {"https://host:8080/a@b?password=x", "https://host:8080/a@b?password=***"},
    };
    for (const auto& [connection, masked] : cases)
        EXPECT_EQ(MaskPasswords(connection), masked);
}

TEST(SettingsReport, ListsTheAdministrationWithoutItsSecrets)
{
    ChangeUsers([](UserAdministration& users) {
        users.settings.administrators[1] = {.password = "secret", .userId = "secret", .ldapLogin = "boss"};
        users.settings.ldapAccountPassword = "secret";
    });
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.email.password = settings.maintenance.loginCode = settings.maintenance.accessCode = "secret";
        settings.userFile.useKrs = true;
        settings.userFile.krsComputerName = "hub";
        settings.logNumbers = {9, 1, 3, 5, 6, 7, 8};
    });
    const QString report = BuildSettingsReport().join('|');
    EXPECT_FALSE(report.contains("secret"));
    for (const char* lines : {"|Off|   1,3,5-9|", "|**Scheduler:||**Bar code:|", "|*After import:|Move file to backup|",
                              "|*LDAP admins:|1: ;2: boss;3: |*User administration:|Use KRS hub:52090  5s|"})
        EXPECT_TRUE(report.contains(lines)) << lines;
}

} // namespace
