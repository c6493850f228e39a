#include "features/trend/ui/window/turn_timer.h"

#include <QCoreApplication>
#include <QPointer>
#include <QTimer>

#include <algorithm>
#include <vector>

namespace {

/// In the order of their turns.
std::vector<TurnTimer*> waiting;

} // namespace

void TurnTimer::Start()
{
    if (std::ranges::count(waiting, this) == 0)
        waiting.push_back(this);
    StartRound();
}

void TurnTimer::Stop()
{
    std::erase(waiting, this);
}

/// With a timer, for the windows may be painted while nothing else must happen.
void TurnTimer::StartRound()
{
    static QPointer<QTimer> timer;
    if (!timer) {
        timer = new QTimer(QCoreApplication::instance());
        timer->setSingleShot(true);
        timer->callOnTimeout(&TurnTimer::ServeNext);
    }
    if (!timer->isActive())
        timer->start(0);
}

void TurnTimer::ServeNext()
{
    if (waiting.empty())
        return;
    const TurnTimer* const next = waiting.front();
    waiting.erase(waiting.begin());
    // Before its turn, which may show a message and wait for the user.
    if (!waiting.empty())
        StartRound();
    // A copy, for the turn may delete the timer with its window.
    const std::function<void()> callback = next->m_callback;
    callback();
}
