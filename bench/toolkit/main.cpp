// How long a user waits for a large list, and what a long curve costs.
//   bench-toolkit [ROWS]

#include "common/format.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/paint/chart/trend_curve_painter.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QPainter>
#include <QScrollBar>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <random>

namespace {

constexpr int DefaultRows = 100000;
constexpr int ScrollSteps = 200;
constexpr int LiveRows = 200;
constexpr int NameColumn = 2;
constexpr int CurveSamples = 1000000;
constexpr QSize WindowSize(1200, 800);

std::atomic<long> allocations = 0;

/// The time includes the layout and the painting that the action causes.
void Measure(const char* name, int repeats, const std::function<void(int)>& action)
{
    QElapsedTimer timer;
    timer.start();
    for (int i = 0; i < repeats; ++i) {
        action(i);
        QApplication::processEvents();
        QApplication::processEvents();
    }
    std::printf("%-40s %9.2f ms\n", name, static_cast<double>(timer.nsecsElapsed()) / 1e6 / repeats);
}

std::vector<QStringList> MakeRows(int count)
{
    std::mt19937 random(1);
    std::vector<QStringList> rows;
    for (int row = 0; row < count; ++row) {
        rows.push_back(
            {Format("%d", row + 1), Format("2024-03-01 %02d:%02d:%02d", row / 3600 % 24, row / 60 % 60, row % 60),
             Format("Channel %d", random() % 100000), Format("\x01%.2f", random() % 10000 / 7.0), "°C", "High alarm"});
    }
    return rows;
}

void Insert(XListCtrl& list, int row, const QStringList& texts)
{
    list.InsertRow(row, texts.front());
    for (int column = 1; column < texts.size(); ++column)
        list.SetCellText(row, column, texts[column]);
    list.SetCellCheck(row, 0, 0);
}

void MeasureCurve()
{
    QImage image(WindowSize, QImage::Format_RGB32);
    QPainter painter(&image);
    XCross chart;
    chart.outerRect = Rect::FromQRect(image.rect());
    chart.x.mode = {};
    chart.x.maximum = CurveSamples;
    chart.ResetMarkerSlots(true);
    TrendCurveState curve;
    curve.axis[0] = &chart.AddMarker({.drawn = true, .axisMaximum = 100});
    curve.chartsShown = 1;
    curve.status = CurveStatus::Valid;
    chart.Draw(painter);

    const std::array charts{&chart};
    const std::array curves{&curve};
    long made = 0;
    Measure("a curve of a million noisy samples", 1, [&](int) {
        const long before = allocations;
        std::minstd_rand random;
        TrendPaintState state;
        TrendCurvePainter trend(painter, charts, state, curves);
        for (; state.xValue < CurveSamples; ++state.xValue) {
            curve.value = random() % 100;
            trend.DrawTrendCurves(0, CurveFlag::Connect);
        }
        trend.Flush();
        made = allocations - before;
    });
    std::printf("%-40s %9ld\n", "allocations for it", made);
}

} // namespace

void* operator new(std::size_t size)
{
    allocations.fetch_add(1, std::memory_order_relaxed);
    if (void* memory = std::malloc(size))
        return memory;
    throw std::bad_alloc();
}

void operator delete(void* memory) noexcept
{
    std::free(memory);
}

void operator delete(void* memory, std::size_t) noexcept
{
    std::free(memory);
}

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    ApplyStartUpLook(true);
    InstallToolkitStyle();
    const int given = QApplication::arguments().value(1).toInt();
    const int count = given > 0 ? given : DefaultRows;
    const std::vector<QStringList> rows = MakeRows(count);

    XListView view;
    XListCtrl& list = view.List();
    for (const char* heading : {"#", "Time", "Name", "Value", "Unit", "Event"})
        list.AddColumn(heading, 190);
    view.resize(WindowSize);
    view.show();
    QApplication::processEvents();

    std::printf("%d rows of %d cells\n", count, list.GetColumnCount());
    Measure("fill at the end", 1, [&](int) {
        for (const QStringList& texts : rows)
            Insert(list, list.GetItemCount(), texts);
    });
    Measure("sort by text", 1, [&](int) { list.SortRowsByText(NameColumn, Qt::AscendingOrder); });
    Measure("scroll, each jump", ScrollSteps,
            [&](int step) { list.verticalScrollBar()->setValue(count / ScrollSteps * step); });
    Measure("select all and sort", 1, [&](int) {
        list.selectAll();
        list.SortRowsByText(NameColumn, Qt::DescendingOrder);
    });
    Measure("select all but one and sort", 1, [&](int) {
        list.selectionModel()->select(list.model()->index(1, 0),
                                      QItemSelectionModel::Rows | QItemSelectionModel::Deselect);
        list.SortRowsByText(NameColumn, Qt::AscendingOrder);
    });
    Measure("scroll with that selection, each jump", ScrollSteps,
            [&](int step) { list.verticalScrollBar()->setValue(count / ScrollSteps * step); });
    list.clearSelection();
    list.SelectRow(0);
    Measure("one more row at the top", LiveRows, [&](int) { Insert(list, 0, rows.front()); });
    Measure("empty", 1, [&](int) { list.DeleteAllRowsAndData(); });
    Measure("fill at the top", 1, [&](int) {
        for (const QStringList& texts : rows)
            Insert(list, 0, texts);
    });
    MeasureCurve();
}
