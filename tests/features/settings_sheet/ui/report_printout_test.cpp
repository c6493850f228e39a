#include "features/settings_sheet/paint/report_printout.h"

#include "support/ui/printouts.h"

#include <QPdfWriter>

namespace {

TEST(ReportPrintout, TakesAsManyPagesAsTheLinesNeed)
{
    QStringList lines;
    for (int line = 0; line < 50; ++line)
        lines << QString("line%1").arg(line);
    ReportPrintout report(lines);
    QPdfWriter pdf(TestPath("report.pdf"));
    const FilledLayout book(BookLayout());
    EXPECT_TRUE(PrintPages(pdf, report, &book));
    EXPECT_EQ(ReadBook(TestPath("report.pdf")), lines.join(u' '));

    const FilledLayout tooLow(BookLayout(1));
    EXPECT_FALSE(PrintPages(pdf, report, &tooLow));
}

} // namespace
