#include "features/web/scripts/sessions_for_scripts.h"

#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "features/web/web_projects.h"
#include "features/web/web_sessions.h"

void SessionsForScripts::SetVariable(const QString& session, const QString& name, const VariableValue& value, int)
{
    m_sessions.SetSessionVariable(session, name, value);
}

VariableValue SessionsForScripts::GetVariable(const QString& session, const QString& name)
{
    return m_sessions.GetSessionVariable(session, name);
}

void SessionsForScripts::SetPageRefresh(const QString& session, int refresh, bool marked)
{
    m_sessions.SetSessionPageRefresh(session, static_cast<PageRefresh>(refresh), marked);
}

void SessionsForScripts::RenewAccessTime(const QString& session)
{
    m_sessions.GetSessionUser(session);
}

bool SessionsForScripts::Remove(const QString& session)
{
    return m_sessions.RemoveSession(session);
}

std::vector<int> SessionsForScripts::VisibleChannels(const QString& session, const CProject& project)
{
    const std::optional<WebUser> user = m_sessions.GetSessionUser(session);
    std::vector<int> numbers;
    for (const Channel& channel : project.channels) {
        if (user && FindWebChannel(project, channel.number, *user))
            numbers.push_back(channel.number);
    }
    return numbers;
}

bool SessionsForScripts::MaySeeProject(const QString& session, const CProject& project)
{
    return ::MaySeeProject(m_sessions.GetSessionUser(session).value_or(WebUser()), project);
}

std::shared_ptr<CProject> SessionsForScripts::FindProject(const QString& session, const QString& text, bool bySelection)
{
    const std::optional<WebUser> user = m_sessions.GetSessionUser(session);
    const std::shared_ptr<CProject> project =
        bySelection ? FindLoadedProject(text) : FindWebProject(text, ProjectScope::Open, user.value_or(WebUser()));
    return project && user && ::MaySeeProject(*user, *project) ? project : nullptr;
}

void SessionsForScripts::AnnounceOpening(const QString& session, const QString& projectPath)
{
    if (const std::optional<WebUser> user = m_sessions.GetSessionUser(session); user && user->loggedIn)
        AddPendingOpen({.path = projectPath, .auditUser = user->loginName});
}
