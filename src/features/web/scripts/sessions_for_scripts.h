#pragma once

#include "common/connector.h"
#include "features/scripting/script_web_sessions.h"

class WebSessions;

/// The sessions as scripts see them, connected for as long as this lives. GUI thread.
class SessionsForScripts final : public ScriptWebSessions {
public:
    explicit SessionsForScripts(WebSessions& sessions) : m_sessions(sessions) {}

    void SetVariable(const QString& session, const QString& name, const VariableValue& value, int flags) override;
    VariableValue GetVariable(const QString& session, const QString& name) override;
    void SetPageRefresh(const QString& session, int refresh, bool marked) override;
    void RenewAccessTime(const QString& session) override;
    bool Remove(const QString& session) override;
    std::vector<int> VisibleChannels(const QString& session, const CProject& project) override;
    bool MaySeeProject(const QString& session, const CProject& project) override;
    /// A selection is the project's path.
    std::shared_ptr<CProject> FindProject(const QString& session, const QString& text, bool bySelection) override;
    void AnnounceOpening(const QString& session, const QString& projectPath) override;

private:
    WebSessions& m_sessions;
    Connection<ScriptWebSessions> m_connection{*this};
};
