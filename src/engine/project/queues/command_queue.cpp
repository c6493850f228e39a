#include "engine/project/queues/command_queue.h"

#include "common/log/guarded.h"
#include "common/system/main_tick_rest.h"

#include <algorithm>

void CommandQueue::Post(MainFrameCommandInfo command, PostMode mode)
{
    const AskedBy sender = command.client != RemoteRequester::None ? AskedBy::Client : WorkForOthers::Asker();
    command.askedBy = std::max(command.askedBy, sender);
    const std::scoped_lock lock(m_mutex);
    // The running command is no duplicate: it may be past the point at which it would see the news.
    const auto isDuplicate = [&](const MainFrameCommandInfo& queued) {
        return !IsRunning(queued) && queued.code == command.code &&
               (mode == PostMode::UnlessQueued || queued.projectGuid == command.projectGuid);
    };
    if (mode == PostMode::Always || std::ranges::none_of(m_commands, isDuplicate))
        m_commands.push_back(std::move(command));
    WakeMainTick();
}

bool CommandQueue::Withdraw(const std::function<bool(const MainFrameCommandInfo&)>& matches)
{
    const std::scoped_lock lock(m_mutex);
    return m_commands.remove_if([&](const auto& queued) { return !IsRunning(queued) && matches(queued); }) > 0;
}

/// A clock that is set back must not turn a delay of seconds into hours.
void CommandQueue::FollowClock(TimeValue now)
{
    constexpr double LongestDelaySeconds = 60;
    const TimeValue before = std::exchange(m_lastTime, now);
    for (MainFrameCommandInfo& queued : m_commands) {
        if (now < before && queued.dueTime > before && queued.dueTime <= before + LongestDelaySeconds)
            queued.dueTime -= before - now;
    }
}

bool CommandQueue::IsRunning(const MainFrameCommandInfo& queued) const
{
    return std::ranges::find(m_running, &queued) != m_running.end();
}

bool CommandQueue::RunNext(TimeValue now, const Handler& handler, bool runningAwaitsUser)
{
    std::unique_lock lock(m_mutex);
    FollowClock(now);
    if (!m_running.empty() && !runningAwaitsUser)
        return false;
    const auto due = std::ranges::find_if(
        m_commands, [&](const auto& queued) { return queued.dueTime <= now && !IsRunning(queued); });
    if (due == m_commands.end())
        return false;
    m_running.push_back(&*due);
    MainFrameCommandInfo command = *due;

    lock.unlock();
    const CommandOutcome outcome = Guarded(
        "CMainFrame::ProcessCommandQueue", [&] { return handler(command); }, CommandOutcome::Done);
    lock.lock();

    m_running.pop_back();
    if (outcome == CommandOutcome::Retry)
        *due = std::move(command);
    else
        m_commands.erase(due);
    return true;
}

bool CommandQueue::IsEmpty() const
{
    const std::scoped_lock lock(m_mutex);
    return m_commands.empty();
}

bool CommandQueue::HasDueCommands(TimeValue now) const
{
    const std::scoped_lock lock(m_mutex);
    return std::ranges::any_of(m_commands, [now](const auto& queued) { return queued.dueTime <= now; });
}

bool CommandQueue::HasEarlier(const std::function<bool(const MainFrameCommandInfo&)>& matches) const
{
    const std::scoped_lock lock(m_mutex);
    const auto own = std::ranges::find(m_commands, m_running.back(), [](const auto& queued) { return &queued; });
    return std::any_of(m_commands.begin(), own, matches);
}

std::list<MainFrameCommandInfo> CommandQueue::Commands() const
{
    const std::scoped_lock lock(m_mutex);
    return m_commands;
}

CommandQueue& TheCommandQueue()
{
    static CommandQueue queue;
    return queue;
}

void PostCommand(MainFrameCommandInfo command, PostMode mode)
{
    TheCommandQueue().Post(std::move(command), mode);
}
