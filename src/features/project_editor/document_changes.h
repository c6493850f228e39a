#pragma once

struct ConfigSession;
struct ProjectSettings;

/// Brings into the working copy what other windows, scripts and remote programs have changed in the document since it
/// was made. Where the user has edited the same setting, the user's choice holds.
void FollowDocument(ConfigSession& session);

/// The same for the settings of a configuration that was made when the project had those of `before`.
void FollowSettings(ProjectSettings& edited, const ProjectSettings& before, const ProjectSettings& now);
