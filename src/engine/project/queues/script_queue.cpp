#include "engine/project/queues/script_queue.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "common/system/main_tick_rest.h"
#include "common/system/program_state.h"
#include "engine/hooks/script_host.h"
#include "engine/hooks/script_kinds.h"

#include <algorithm>
#include <climits>
#include <map>
#include <set>
#include <tuple>

namespace {

bool IsSameProject(const std::weak_ptr<CProject>& first, const std::weak_ptr<CProject>& second)
{
    return !first.owner_before(second) && !second.owner_before(first);
}

/// What the script of an alarm action is told: channel, level and change, in a line for each alarm.
auto AlarmLines(const ScriptContext& context)
{
    return QStringView(context.argument).tokenize(u'\n', Qt::SkipEmptyParts);
}

QStringView AlarmOf(QStringView line)
{
    return line.left(line.lastIndexOf(u'\t'));
}

/// The alarms that the scripts at the front of the queue are told of. While one of these awaits an answer, what
/// switches its output off at the end of its alarm must not overtake it.
class AwaitedAlarms {
public:
    void Add(const ScriptContext& context)
    {
        if (context.kind != ScriptKind::AlarmAction)
            return;
        for (const QStringView line : AlarmLines(context))
            m_changes[{context.projectGuid, AlarmOf(line)}].insert(context.runValue);
    }

    /// What a script behind them can be told now, and what has to wait.
    std::pair<QString, QString> PartText(const ScriptContext& context) const
    {
        if (context.kind != ScriptKind::AlarmAction || m_changes.empty())
            return {context.argument, {}};
        QString now, later;
        for (const QStringView line : AlarmLines(context)) {
            const auto changes = m_changes.find({context.projectGuid, AlarmOf(line)});
            const bool waits = changes != m_changes.end() && changes->second != std::set{context.runValue};
            (waits ? later : now).append(line).append(u'\n');
        }
        return {now, later};
    }

private:
    std::map<std::pair<QUuid, QStringView>, std::set<int>> m_changes;
};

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
        for (const QStringView line : AlarmLines(script.context))
            alarms += AlarmOf(line).toString();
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
    // In one pass: behind a box that nobody answers, thousands may wait.
    AwaitedAlarms awaited;
    QString now, later;
    auto next = m_scripts.begin();
    for (; next != m_scripts.end(); awaited.Add(next->context), ++next) {
        if (next - m_scripts.begin() < m_running || (mayRun && !mayRun(*next)))
            continue;
        std::tie(now, later) = awaited.PartText(next->context);
        next->isHeldUp = now.isEmpty() && !later.isEmpty();
        if (!next->isHeldUp)
            break;
    }
    if (next == m_scripts.end())
        return false;
    ScriptInfo script = *next;
    script.context.argument = now;
    // What has to wait stays in its place.
    next->context.argument = later;
    next->isHeldUp = true;
    if (later.isEmpty())
        m_scripts.erase(next);
    m_scripts.push_front(script);
    ++m_running;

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
