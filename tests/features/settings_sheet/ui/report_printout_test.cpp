#include "features/settings_sheet/paint/report_printout.h"

#include "features/project_editor/paint/config_printout.h"
#include "support/test_folder.h"

#include <QPainter>
#include <QPdfWriter>
#include <gtest/gtest.h>

namespace {

/// A cover, a first frame of two lines and further ones of five.
struct TwoFrames : ConfigPageLayout {
    int CountLeadingEmptyPages() const override { return 1; }
    QRect GetLayoutFrameRect(const QPainter& painter, bool firstPage) const override
    {
        const double pitch = painter.fontMetrics().height() * 1.2;
        return {0, 0, 1000, static_cast<int>(pitch * (firstPage ? firstLines : 5.5))};
    }
    void PrintLayout(QPainter&, int page, int total) override { pages += QString("%1/%2 ").arg(page).arg(total); }

    double firstLines = 2.5;
    QString pages;
};

TEST(ReportPrintout, TakesAsManyPagesAsTheLinesNeed)
{
    for (const auto& [lines, pages] : {std::pair(2, "1/2 2/2 "), {7, "1/3 2/3 3/3 "}, {8, "1/4 2/4 3/4 4/4 "}}) {
        QPdfWriter pdf(TestPath("report.pdf"));
        TwoFrames layout;
        EXPECT_TRUE(PrintReport(pdf, QStringList(lines, "line"), layout));
        EXPECT_EQ(layout.pages, pages);
    }
    QPdfWriter pdf(TestPath("report.pdf"));
    TwoFrames tooLow;
    tooLow.firstLines = 0.5;
    EXPECT_FALSE(PrintReport(pdf, {"line"}, tooLow));
}

} // namespace
