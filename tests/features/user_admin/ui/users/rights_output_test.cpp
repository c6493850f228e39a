#include "features/user_admin/ui/users/rights_printout.h"
#include "support/test_folder.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QPdfWriter>

#include <gmock/gmock.h>

namespace {

RightsSelection Sample()
{
    RightsSelection selection{{{}}, {{}}};
    UserInfo& user = selection.users[0];
    user.loginName = "100%s";
    user.userId = "u7";
    user.password = "Secret1";
    user.comment = "night";
    user.groupPath = "Users\1Lab\1";
    user.flags = UserFlag::USER_CANNOT_CHANGE_PASSWORD;
    user.accountExpires = true;
    user.rights = {Right::RemoveBatch, Right::NewSession};
    user.filter = {"f", "n", "b", "i"};
    selection.ldapGroups[0] = {"Operators", SecurityLevel::SECURITY_ALL_PROJECTS, {Right::Script}, {}};
    return selection;
}

TEST(RightsOutput, TheExportHasATableOrABlockForEachRecord)
{
    const QString filters =
        "Batch filter: Folder:;Batch filter: Batch name:;Batch filter: Batch:;Batch filter: Batch info:\n";
    EXPECT_EQ(FormatRightsExport(Sample(), RightsScope::Settings),
              "User:;User-ID:;Comment:;User must change password at next login:;User cannot change password:;Group:;"
              "Security level:;Account is deactivated:;Account expires:;" +
                  filters +
                  "100%s;u7;night;Off;On;Users\\Lab;Access rights only for own projects;Off;After 5 days;f;n;b;i\n"
                  "Group:;Security level:;" +
                  filters + "Operators;Access rights for all projects;;;;\n");
    EXPECT_EQ(FormatRightsExport(Sample(), RightsScope::All),
              "100%s:\nUser-ID:;u7\nGroup:;Users\\Lab\nComment:;night\nUser must change password at next login:;Off\n"
              "User cannot change password:;On\nSecurity level:;Access rights only for own projects\n"
              "Account is deactivated:;Off\nAccount expires:;After 5 days\nBatch filter: Folder:;f\n"
              "Batch filter: Batch name:;n\nBatch filter: Batch:;b\nBatch filter: Batch info:;i\n"
              "Batch manager\\Session;New session\n\n"
              "Operators:\nSecurity level:;Access rights for all projects\nBatch filter: Folder:;\n"
              "Batch filter: Batch name:;\nBatch filter: Batch:;\nBatch filter: Batch info:;\nExtras;Script\n\n");
}

TEST(RightsOutput, PagesBreakBeforeRightsLateUsersAndTheDirectoryGroups)
{
    RightsSelection selection = Sample();
    selection.users.resize(3, selection.users[0]);
    for (int group = 0; group < AlarmGroupRightCount; ++group)
        selection.users[2].rights.push_back(AlarmGroupRight(group));
    int printed = 0;
    RightsPrintout printout(selection, RightsScope::All,
                            [&](int page, int total) { printed = page == total ? total : 0; });

    // Two users end at row 32 of 40. The third has a name, 12 settings and 27 rights, of which 25 fit.
    std::vector<std::size_t> lines;
    for (const RightsPrintout::Page& page : printout.Paginate([](int) { return 40; }))
        lines.push_back(page.size());
    EXPECT_THAT(lines, testing::ElementsAre(28, 38, 2, 7));

    QPdfWriter pdf(TestPath("rights.pdf"));
    EXPECT_TRUE(PrintPages(pdf, printout));
    EXPECT_EQ(ReadTestFile(TestPath("rights.pdf")).count("/Type /Page\n"), printed);
    QPdfWriter nowhere(TestPath("missing/rights.pdf"));
    EXPECT_FALSE(PrintPages(nowhere, printout));
}

} // namespace
