#pragma once

struct ConfigSession;

/// Brings into the working copy what other windows, scripts and remote programs have changed in the document since it
/// was made. Where the user has edited the same setting, the user's choice holds.
void FollowDocument(ConfigSession& session);
