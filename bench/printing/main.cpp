// Whether the time of a printout grows in proportion to its rows.
//   bench-printing [ROWS]

#include "common/format.h"
#include "features/printing/paint/filled_layout.h"
#include "toolkit/printing/paint/grid_sheet.h"

#include <QBuffer>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QPdfWriter>

#include <cstdio>
#include <cstdlib>

namespace {

constexpr int DefaultRows = 20000;
constexpr int Factor = 10;
constexpr int RowsPerBar = 10;

double SecondsToPrint(int rows)
{
    GridInfo table{"Alarms", {{"Time", 20}, {"Channel", 15}, {"Value", 12, 6}, {"Share", 10}}};
    for (int row = 0; row < rows; ++row) {
        table.AddRow({"24.12.2024 13:05:09", Format("%03d:Oven", row % 100), Format("%.2f", row * 0.25)});
        if (row % RowsPerBar == 0)
            table.bars.append(Format("%d;3;50;FF", row));
    }
    const FilledLayout layout({.items = {{.left = 10, .top = 20, .right = 200, .bottom = 280}}});
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    QPdfWriter pdf(&file);
    QElapsedTimer timer;
    timer.start();
    GridSheetContent content({table});
    if (!PrintPages(pdf, content, &layout))
        std::exit(EXIT_FAILURE);
    return timer.nsecsElapsed() / 1e9;
}

} // namespace

int main(int argc, char** argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const int rows = argc > 1 ? std::atoi(argv[1]) : DefaultRows;
    SecondsToPrint(1); // Loads the fonts.
    const double few = SecondsToPrint(rows / Factor);
    const double many = SecondsToPrint(rows);
    std::printf("%d rows: %.2f s\n%d rows: %.2f s, %.1f times as long\n", rows / Factor, few, rows, many, many / few);
}
