#include "engine/project/queues/script_queue.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "common/system/main_tick_rest.h"
#include "common/system/program_state.h"
#include "engine/hooks/script_host.h"
#include "engine/hooks/script_kinds.h"

#include <algorithm>
#include <climits>

namespace {

bool IsSameProject(const std::weak_ptr<CProject>& first, const std::weak_ptr<CProject>& second)
{
    return !first.owner_before(second) && !second.owner_before(first);
}

/// The text of each has a line for each alarm: channel, level and change.
bool AreStartAndEndOfAlarm(const ScriptContext& first, const ScriptContext& second)
{
    if (first.kind != ScriptKind::AlarmAction || second.kind != ScriptKind::AlarmAction ||
        first.runValue == second.runValue || !IsSameProject(first.project, second.project))
        return false;
    const QStringView others = second.argument;
    const auto lines = QStringView(first.argument).tokenize(u'\n', Qt::SkipEmptyParts);
    return std::ranges::any_of(lines, [others](QStringView line) {
        const QStringView alarm = line.first(line.lastIndexOf(u'\t') + 1);
        return std::ranges::any_of(others.tokenize(u'\n'),
                                   [alarm](QStringView other) { return other.startsWith(alarm); });
    });
}

} // namespace

int ScriptQueue::EnqueueScript(ScriptInfo script)
{
    if (!Connected<ScriptHost>().HasScriptEngine())
        return 0;
    const std::scoped_lock lock(m_mutex);
    return Append(std::move(script));
}

int ScriptQueue::EnqueueUnlessQueued(ScriptInfo script)
{
    if (!Connected<ScriptHost>().HasScriptEngine())
        return 0;
    const std::scoped_lock lock(m_mutex);
    const bool queued = std::ranges::any_of(m_scripts, [&](const ScriptInfo& other) {
        return other.context.kind == script.context.kind &&
               IsSameProject(other.context.project, script.context.project);
    });
    return queued ? 0 : Append(std::move(script));
}

int ScriptQueue::Append(ScriptInfo&& script)
{
    m_runCounter = m_runCounter == INT_MAX ? 1 : m_runCounter + 1;
    script.runNumber = m_runCounter;
    const AskedBy starter = IsUserInterfaceThread() ? AskedBy::User : AskedBy::Program;
    script.context.askedBy = std::max({script.context.askedBy, WorkForOthers::Asker(), starter});
    m_scripts.push_back(std::move(script));
    WakeMainTick();
    return m_runCounter;
}

bool ScriptQueue::IsQueued(int runNumber) const
{
    const std::scoped_lock lock(m_mutex);
    return std::ranges::find(m_scripts, runNumber, &ScriptInfo::runNumber) != m_scripts.end();
}

int ScriptQueue::LastQueuedRun() const
{
    const std::scoped_lock lock(m_mutex);
    return m_scripts.empty() ? 0 : m_scripts.back().runNumber;
}

bool ScriptQueue::HasScriptsOf(const CProject& project) const
{
    const std::scoped_lock lock(m_mutex);
    return std::ranges::any_of(
        m_scripts, [&](const ScriptInfo& script) { return script.context.project.lock().get() == &project; });
}

bool ScriptQueue::IsHeldUp(int runNumber) const
{
    const std::scoped_lock lock(m_mutex);
    const auto script = std::ranges::find(m_scripts, runNumber, &ScriptInfo::runNumber);
    return script != m_scripts.end() && script->isHeldUp;
}

QSet<QString> ScriptQueue::AlarmsHeldUp(const QUuid& project) const
{
    QSet<QString> alarms;
    const std::scoped_lock lock(m_mutex);
    for (const ScriptInfo& script : m_scripts) {
        if (!script.isHeldUp || script.context.projectGuid != project)
            continue;
        for (const QString& line : script.context.argument.split(u'\n', Qt::SkipEmptyParts))
            alarms += line.left(line.lastIndexOf(u'\t'));
    }
    return alarms;
}

QUuid ScriptQueue::CallerOfRunningScript() const
{
    const std::scoped_lock lock(m_mutex);
    return m_running > 0 ? m_scripts.front().context.projectGuid : QUuid();
}

bool ScriptQueue::IsEmpty() const
{
    const std::scoped_lock lock(m_mutex);
    return m_scripts.empty();
}

bool ScriptQueue::AwaitsOnlyScanScripts() const
{
    const std::scoped_lock lock(m_mutex);
    return m_running == 0 &&
           std::ranges::all_of(m_scripts, [](const ScriptInfo& script) { return IsScanScript(script.context.kind); });
}

bool ScriptQueue::HasWaitingScripts() const
{
    const std::scoped_lock lock(m_mutex);
    return std::any_of(m_scripts.begin() + m_running, m_scripts.end(),
                       [](const ScriptInfo& script) { return !IsScanScript(script.context.kind); });
}

bool ScriptQueue::RunNext(const std::function<void(ScriptInfo&)>& run,
                          const std::function<bool(const ScriptInfo&)>& mayRun)
{
    return RunAmong(0, 0, run, mayRun);
}

bool ScriptQueue::RunInBetween(const std::function<void(ScriptInfo&)>& run,
                               const std::function<bool(const ScriptInfo&)>& mayRun, int most)
{
    return RunAmong(1, most, run, mayRun);
}

bool ScriptQueue::RunAmong(int least, int most, const std::function<void(ScriptInfo&)>& run,
                           const std::function<bool(const ScriptInfo&)>& mayRun)
{
    std::unique_lock lock(m_mutex);
    if (m_running < least || m_running > most)
        return false;
    const auto waiting = m_scripts.begin() + m_running;
    // While a script waits for an answer, what switches its output off at the end of its alarm must not overtake it.
    const auto isInOrder = [&](const ScriptInfo& script) {
        const auto first = std::ranges::find_if(m_scripts, [&](const ScriptInfo& other) {
            return &other == &script || AreStartAndEndOfAlarm(other.context, script.context);
        });
        return &*first == &script;
    };
    const auto hasTurn = [&](ScriptInfo& script) {
        if (mayRun && !mayRun(script))
            return false;
        script.isHeldUp = !isInOrder(script);
        return !script.isHeldUp;
    };
    const auto next = std::find_if(waiting, m_scripts.end(), hasTurn);
    if (next == m_scripts.end())
        return false;
    std::rotate(m_scripts.begin(), next, next + 1);
    ++m_running;
    ScriptInfo script = m_scripts.front();

    lock.unlock();
    Guarded("CMainFrame::RunNextQueuedScript", [&] { run(script); });
    lock.lock();

    m_scripts.pop_front();
    --m_running;
    return true;
}

ScriptQueue& TheScriptQueue()
{
    static ScriptQueue queue;
    return queue;
}
