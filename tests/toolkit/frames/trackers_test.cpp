#include "toolkit/frames/line_tracker.h"
#include "toolkit/frames/split_tracker.h"
#include "toolkit/frames/tip_box.h"

#include <QTest>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

/// What the user does once a tracking call has begun.
void ThenDragTo(QWidget& window, QPoint point, bool escape = false)
{
    QTimer::singleShot(0, &window, [&window, point, escape] {
        QMouseEvent move(QEvent::MouseMove, point, window.mapToGlobal(point), Qt::NoButton, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&window, &move);
        if (escape)
            QTest::keyClick(&window, Qt::Key_Escape);
        else
            QTest::mouseRelease(&window, Qt::LeftButton, {}, point);
    });
}

} // namespace

TEST(LineTracker, FindsHandlesAndTheLine)
{
    using enum CLineTracker::Part;
    CLineTracker tracker;
    tracker.line = {0, 0, 100, 0};
    tracker.SetScrollOffset({10, 0});
    const std::pair<QPoint, CLineTracker::Part> cases[] = {
        {{40, 3}, Line}, {{40, 4}, Nothing}, {{94, 0}, Nothing}, {{93, 3}, EndHandle}, {{-13, -3}, StartHandle}};
    for (const auto& [point, part] : cases)
        EXPECT_EQ(tracker.HitTest(point), part) << point.x() << ' ' << point.y();
    EXPECT_EQ(tracker.SnapToGrid(QPoint(13, -7)), QPoint(10, -5));
}

TEST(LineTracker, ADragIsOrderedClampedAndSnapped)
{
    struct Case {
        QPoint from;
        QPoint to;
        bool escape;
        QLine result;
    };
    const QLine start(10, 10, 50, 50);
    const Case cases[] = {
        {{10, 10}, {20, 150}, false, start},
        {{50, 50}, {20, 150}, false, {10, 10, 20, 100}},
        {{50, 50}, {-8, 33}, false, {0, 30, 10, 10}},
        {{30, 30}, {93, 37}, false, {70, 15, 100, 55}}, // released where it last moved
        {{30, 30}, {60, 60}, true, start},
    };
    QWidget window;
    window.show();
    for (const Case& test : cases) {
        CLineTracker tracker;
        ThenDragTo(window, test.to, test.escape);
        EXPECT_TRUE(tracker.SetLine(window, test.from, start, {0, 0, 100, 100}));
        EXPECT_EQ(tracker.line, test.result);
    }

    CLineTracker tracker;
    tracker.SetScrollOffset({100, 0});
    ThenDragTo(window, {12, 44});
    EXPECT_TRUE(tracker.TrackRubberBand(window, {58, 21}));
    EXPECT_EQ(tracker.line, QLine(110, 40, 155, 20));
}

TEST(SplitTracker, TheBarStaysWhereItWasDropped)
{
    struct Splitter : SplitTracker {
        using SplitTracker::SplitTracker;
        void OnDragEnded(int position) override { dropped = position; }
        int dropped = -1;
    } splitter(false, new QWidget, new QWidget);
    splitter.SetBar(200);
    splitter.resize(300, 500);
    splitter.show();
    EXPECT_EQ(splitter.BarPosition(), 200);

    QTest::mousePress(splitter.handle(1), Qt::LeftButton, {}, {50, 2});
    QTest::mouseRelease(splitter.handle(1), Qt::LeftButton, {}, {50, 62});
    splitter.resize(400, 800);
    EXPECT_EQ(splitter.dropped, 260);
    EXPECT_EQ(splitter.BarPosition(), 260);
}

TEST(TipBox, StaysUntilItIsHidden)
{
    QWidget window;
    TipBox tip;
    tip.Show(window, 100, 50, "a\na longer line");
    const QRect box = tip.BoxRect();
    EXPECT_EQ(box.topLeft(), QPoint(100, 70));
    tip.Show(window, 0, 0, "other");
    EXPECT_EQ(tip.BoxRect(), box);
    tip.Hide();
    tip.Show(window, 0, 0, "a longer line");
    EXPECT_EQ(tip.BoxRect().size(), QSize(box.width(), box.height() / 2 + 1));
}
