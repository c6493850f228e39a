#pragma once

#include "common/connector.h"
#include "engine/project/change/channel_prints.h"
#include "engine/project/model/project.h"
#include "features/project_editor/config_session.h"
#include "features/scripting/script_windows.h"

namespace script {

/// The channel as the window has it, where it may have moved or be gone.
inline Channel* FindInSession(ConfigSession& session, const CProject& project, const Channel& channel)
{
    return session.editProject.get() == &project ? session.Channels().Find(channel.number)
                                                 : FindInWorkingCopy(project, channel);
}

/// Changes the channel, and also in the copy that an open configuration window shows and will save.
inline void ChangeWithWorkingCopy(CProject& project, const Channel& channel,
                                  const std::function<void(CProject&, Channel&)>& change)
{
    bool changed = false;
    Connected<ScriptWindows>().EditConfiguration(project, [&](ConfigSession& session) {
        if (Channel* own = FindInSession(session, project, channel))
            change(*session.editProject, *own);
        changed = session.editProject.get() == &project;
        if (changed)
            session.SetModified();
    });
    if (changed)
        return;
    Channel& own = *project.channels.Find(channel.number);
    change(project, own);
    NoteChangeOfBoth(project, own);
}

} // namespace script
