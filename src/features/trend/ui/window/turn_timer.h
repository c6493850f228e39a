#pragma once

#include <functional>

/// Fires once in a coming round of the event loop, but no two of them in the same: windows that draw at the same time
/// take turns, so that however many there are, events are handled after each step. GUI thread.
class TurnTimer {
public:
    explicit TurnTimer(std::function<void()> callback) : m_callback(std::move(callback)) {}
    ~TurnTimer() { Stop(); }
    TurnTimer(const TurnTimer&) = delete;
    TurnTimer& operator=(const TurnTimer&) = delete;

    void Start();
    void Stop();

private:
    static void StartRound();
    static void ServeNext();

    const std::function<void()> m_callback;
};
