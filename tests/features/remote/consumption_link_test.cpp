#include "features/remote/consumption_link.h"

#include "engine/project/model/project.h"
#include "features/remote/wire/payload_reader.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

TEST(ConsumptionLink, AClientsChangeOfAReportLeavesTheServersAnswersToItsQuestions)
{
    const auto project = MakeTestProject();
    project->settings.reports = {{.name = "Month",
                                  .items = {{.text = "Rent", .formula = "?", .enteredValue = "800"},
                                            {.text = "Staff", .formula = "?", .enteredValue = "3"},
                                            {.text = "Staff", .formula = "?", .enteredValue = "5"}}}};
    const QByteArray head = "Month\nMonth\nNew title\n0,0,0,3,0,0,0,0,0\n\n\n\n";
    const QByteArray items = "Staff\n;\n\n?\n\n0,0,0,0\n\n\n"
                             "Staff\n;\n\n?\n\n0,0,0,0\n\n\n"
                             "Rent\n;\n\nX*?\n\n0,0,0,0\n\n\n";
    const QByteArray payload = head + ScheduleInfo().Format() + items;
    ASSERT_TRUE(TakeReport(*project, PayloadReader(payload)));
    const RAReportInfo& report = project->settings.reports.at(0);
    EXPECT_EQ(report.title, "New title");
    EXPECT_EQ(report.items.at(0).enteredValue, "3");
    EXPECT_EQ(report.items.at(1).enteredValue, "5");
    EXPECT_EQ(report.items.at(2).enteredValue, "") << "another question";
}
