#pragma once

#include "engine/project/model/state/project_variables.h"

#include <memory>

class CProject;

/// What scripts do with the web server's sessions: `Connected<ScriptWebSessions>()`. A script that runs for a browser
/// has the session's id in `text3` of its context, and the browser's address in `text4`. An unknown session, like a
/// stopped server, has nothing and takes nothing. GUI thread.
class ScriptWebSessions {
public:
    virtual ~ScriptWebSessions() = default;

    virtual void SetVariable(const QString& /*session*/, const QString& /*name*/, const VariableValue&, int /*flags*/)
    {
    }
    virtual VariableValue GetVariable(const QString& /*session*/, const QString& /*name*/) { return {}; }
    /// `marked` sets bit 0 of the session's flags.
    virtual void SetPageRefresh(const QString& /*session*/, int /*refresh*/, bool /*marked*/) {}
    virtual void RenewAccessTime(const QString& /*session*/) {}
    virtual bool Remove(const QString& /*session*/) { return false; }
    /// The numbers of the channels that its user may see.
    virtual std::vector<int> VisibleChannels(const QString& /*session*/, const CProject&) { return {}; }
    virtual bool MaySeeProject(const QString& /*session*/, const CProject&) { return false; }
    /// As pages name one: by what the session has selected, or else by its base name.
    virtual std::shared_ptr<CProject> FindProject(const QString& /*session*/, const QString& /*text*/,
                                                  bool /*bySelection*/)
    {
        return nullptr;
    }
    /// The project is about to be opened on behalf of the session's user.
    virtual void AnnounceOpening(const QString& /*session*/, const QString& /*projectPath*/) {}
};
