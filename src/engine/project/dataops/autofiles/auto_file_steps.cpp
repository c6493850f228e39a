#include "engine/project/dataops/autofiles/auto_file_steps.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"

#include <algorithm>

namespace {

qsizetype IndexOf(const QStringList& paths, const QString& wanted)
{
    const auto found = std::ranges::find_if(
        paths, [&wanted](const QString& path) { return path.compare(wanted, Qt::CaseInsensitive) == 0; });
    return found == paths.end() ? -1 : found - paths.begin();
}

} // namespace

void AutoFileBrowser::RefreshAutoFileList()
{
    {
        const std::scoped_lock lock(AutoFileListLock());
        if (m_listTime == m_project->autoFiles.listUpdateTime)
            return;
        m_listTime = m_project->autoFiles.listUpdateTime;
        m_paths.clear();
        for (const AFInfo& file : m_project->autoFiles.list) {
            if (file.scanCount > 0)
                m_paths += file.path;
        }
    }
    m_paths.removeIf(
        [this](const QString& path) { return Connected<PluginHooks>().DLLCheckDataFile(*m_project, path) == 0; });
}

const QString& AutoFileBrowser::Target(AutoFileStep step, const QString& current, int index) const
{
    qsizetype target = index;
    if (step == AutoFileStep::First || step == AutoFileStep::Last)
        target = step == AutoFileStep::First ? 0 : m_paths.size();
    else if (step != AutoFileStep::Index)
        target = IndexOf(m_paths, current) + (step == AutoFileStep::Next ? 1 : -1);
    return m_paths[std::clamp<qsizetype>(target, 0, m_paths.size() - 1)];
}

bool AutoFileBrowser::CanStep(AutoFileStep step, const QString& current) const
{
    return !m_paths.isEmpty() &&
           (step == AutoFileStep::Index || Target(step, current, 0).compare(current, Qt::CaseInsensitive) != 0);
}

std::optional<QString> AutoFileBrowser::Step(AutoFileStep step, const QString& current, int index)
{
    if (!m_paths.isEmpty() && !FileExists(Target(step, current, index))) {
        ScanAutoFiles(*m_project);
        m_listTime.reset();
        RefreshAutoFileList();
    }
    return m_paths.isEmpty() ? std::nullopt : std::optional(Target(step, current, index));
}
