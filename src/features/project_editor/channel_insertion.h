#pragma once

// Adding, deleting, copying and pasting channels. Whatever refers to a channel follows it. A refusal is told to the
// user, and long work can be cancelled, which changes nothing. GUI thread.

#include "features/project_editor/config_session.h"

enum class InsertPosition {
    BeforeMarked,
    Bottom,
    Top
};

struct NewChannels {
    int count = 1;
    DeviceId device = {};   ///< a part that is 0 comes from the channel before
    QString inputName = {}; ///< of the first; empty for the next input
};

/// New channels take after the one before them, and read the inputs that follow its input.
bool InsertChannels(ConfigSession& session, InsertPosition position, const NewChannels& wanted = {});
/// Channels that have recorded data stay. The marks are cleared.
void DeleteChannels(ConfigSession& session);

/// One for the program, so that channels can go from one project to another.
std::vector<ChannelSettings>& ChannelClipboard();
/// False when a marked channel may not be copied; those before it are in the clipboard.
bool CopyChannels(const ConfigSession& session);
void CutChannels(ConfigSession& session);
bool PasteChannels(ConfigSession& session, InsertPosition position);
/// For the clipboard, which knows channels by their ids: `formerIds` are those from before the save, by position.
void FollowSavedIds(const ConfigSession& session, const std::vector<int>& formerIds);
