#include "features/trend/ui/window/turn_timer.h"

#include <QApplication>
#include <QEventLoop>
#include <QTest>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

class TurnTimers : public testing::Test {
protected:
    void Take(const std::string& turn)
    {
        taken.push_back(turn);
        QMetaObject::invokeMethod(
            qApp, [this] { taken.push_back("event"); }, Qt::QueuedConnection);
    }

    std::vector<std::string> taken;
    TurnTimer first{[this] { Take("first"); }};
    TurnTimer second{[this] { Take("second"); }};
};

TEST_F(TurnTimers, EventsAreHandledBetweenTwoTurns)
{
    first.Start();
    second.Start();
    first.Start();
    EXPECT_TRUE(QTest::qWaitFor([this] { return taken.size() == 4; }));
    QApplication::processEvents();
    EXPECT_THAT(taken, ElementsAre("first", "event", "second", "event"));
}

TEST_F(TurnTimers, NoTurnIsTakenWhileTheWindowsAreOnlyPainted)
{
    first.Start();
    QApplication::processEvents(QEventLoop::X11ExcludeTimers);
    EXPECT_TRUE(taken.empty());
    first.Stop();
    QTest::qWait(20);
    EXPECT_TRUE(taken.empty());
}

TEST_F(TurnTimers, ATurnMayWaitForTheUserAndCloseItsWindow)
{
    QEventLoop message;
    std::optional<TurnTimer> waiting;
    waiting.emplace([&] {
        message.exec();
        waiting.reset();
        taken.push_back("closed");
    });
    TurnTimer answer([&] { message.quit(); });
    waiting->Start();
    answer.Start();
    second.Start();
    EXPECT_TRUE(QTest::qWaitFor([this] { return taken.size() == 3; }));
    EXPECT_THAT(taken, testing::UnorderedElementsAre("closed", "second", "event"));
}

} // namespace
