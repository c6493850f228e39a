#pragma once

#include "engine/project/model/channels/formula_references.h"
#include "engine/project/model/settings/display_settings.h"

#include <QString>

#include <optional>
#include <span>
#include <vector>

// The tree of channel groups. A path starts below the root and has tabs between its names. GUI thread.

class CProject;

/// The window of the group manager: `Connected<GroupDialogs>()`.
class GroupDialogs {
public:
    virtual ~GroupDialogs() = default;

    /// Lets the user change the selection, a bit for each channel position. False when cancelled.
    virtual bool SelectByGroups(CProject&, BitBuffer& /*selection*/) { return false; }
};

/// Whether there is more than a bare root.
bool HasChannelGroups(const CProject& project);

/// Names must match in case. Null for an empty path.
ChannelGroup* FindGroupByPath(CProject& project, const QString& path);

/// Creates what is missing, the root too; names match in any case. A single name is looked for below `parent`.
ChannelGroup& FindOrCreateGroup(CProject& project, const QString& path, ChannelGroup* parent = nullptr);

/// Adds the 0-based positions to the group, or with an empty path to the root. False only for an empty list.
bool SetGroupChannels(CProject& project, const QString& path, std::span<const int> positions);

/// The positions of the group's members, then those of its subgroups. This path has '$' between its names.
std::vector<int> GetGroupChannels(const CProject& project, const QString& path);

/// Shows the group manager with all channels selected. None when cancelled.
std::optional<BitBuffer> SelectGroupChannels(CProject& project);

/// After the project's channels have changed from `oldCount` to `newCount`. A removed one's new number is 0.
void RemapGroupChannels(ChannelGroup& root, int oldCount, int newCount, const ChannelRenumbering& renumber);
