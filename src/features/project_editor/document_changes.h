#pragma once

#include "engine/project/change/channel_prints.h"
#include "engine/project/model/project.h"

/// The configuration of a project at some time.
struct ConfigurationState {
    ProjectSettings settings;
    std::shared_ptr<ChannelPrints> channels;
    std::vector<ProjectVariableInfo> variables;
};

ConfigurationState NoteConfiguration(const CProject& project);

struct ConfigurationChanges {
    bool math = false; ///< formulas are to be compiled again
    bool channelList = false;
};

/// Brings into a configuration what windows, scripts, remote programs and the measurement have changed in its project
/// since both had `before`, which then is what they have now. Where the configuration has another value, too, that one
/// holds. GUI thread.
ConfigurationChanges FollowProject(CProject& configuration, CProject& project, ConfigurationState& before);
