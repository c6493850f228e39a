#pragma once

#include "engine/project/model/channels/channel_settings.h"
#include "engine/project/model/channels/formula_references.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

class CProject;
struct Channel;

/// Between the channel numbers of a project and those of its copy, where channels were inserted or deleted.
struct ChannelNumbering {
    ChannelRenumbering toCopy;
    ChannelRenumbering toProject;
};

/// What the settings of a project's channels were when a copy last had the same, by place. Only a fingerprint of each
/// setting is kept, and only where it is not that of the first channel: a second copy of many channels would take long
/// and much memory.
class ChannelPrints {
public:
    int Count() const { return static_cast<int>(m_ids.size()); }
    const std::vector<int>& UniqueIds() const { return m_ids; }

    void Reserve(int count);
    void Append(const ChannelSettings& channel);

    /// Whether the channel still has what was noted.
    bool Fit(int place, const ChannelSettings& now) const;

    /// Gives the copy's channel what has changed in the project, where it still has the noted setting. Then notes what
    /// the project has now.
    void Follow(int place, ChannelSettings& edited, const ChannelSettings& now, const ChannelNumbering* numbering);

    /// Notes the settings that are alike now, as somebody has changed them in both.
    void NoteAlike(int place, const ChannelSettings& edited, const ChannelSettings& now);

private:
    struct Difference {
        std::uint32_t setting;
        std::uint32_t print;
    };

    void Note(int place, std::span<const std::uint32_t> prints);
    std::vector<std::uint32_t> NotedAt(int place) const;

    std::vector<int> m_ids;
    std::vector<std::uint32_t> m_first;
    std::vector<std::vector<Difference>> m_differences;
};

/// The channel in the copy that an open configuration window edits, where it may have another number. Null without such
/// a window, and when it was deleted there. GUI thread.
Channel* FindInWorkingCopy(const CProject& project, const Channel& channel);

/// Tells the function below of the prints that belong to that copy. GUI thread.
void ShareChannelPrints(const std::shared_ptr<CProject>& workingCopy, const std::shared_ptr<ChannelPrints>& prints);

/// After a change of the channel in the project and in that copy. From then on the window may set it back. GUI thread.
void NoteChangeOfBoth(const CProject& project, const Channel& channel);
