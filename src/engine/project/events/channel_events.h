#pragma once

// The marks that users put on the curves of channels, and the ".pce" file that keeps them. GUI thread.

#include "engine/project/model/channels/channel.h"

#include <vector>

class CProject;

/// Inserts it behind the events of the same time. With `audited`, the audit trail records it for that project. The
/// result is valid until the channel's events change again.
ChannelEventInfo& AddChannelEvent(Channel& channel, ChannelEventInfo event, const CProject* audited = nullptr);
void AuditChannelEvent(const CProject& project, int channelNumber, const ChannelEventInfo& event);

void ClearChannelEvents(CProject& project);

enum class ChannelEventsRead {
    Unchanged = -1, ///< the server of a remote view has nothing newer
    Failed = 0,     ///< also: there is no file
    Read = 1,
};

ChannelEventsRead ReadChannelEvents(CProject& project);
/// Whether the bytes are a sound file of channel events, and nothing else.
bool ReadsAsChannelEvents(QByteArrayView file);
/// Reads the file again if it is newer than when the project last read or wrote it, and tells whether it did.
bool ReloadChannelEvents(CProject& project);

/// The defaults are those of the project's own file.
struct ChannelEventFileOptions {
    QString path = {};  ///< empty for the project's own file
    TimeValue from = 0; ///< 0 leaves that end open
    TimeValue to = 0;
    bool deleteWhenEmpty = true; ///< when the project has no events at all
    bool withCrc = true;
    int padding = 0; ///< zero bytes behind the text
};

bool SaveChannelEvents(CProject& project, const ChannelEventFileOptions& options = {});

/// All events, by channel position, kept while a dialog edits them.
using ChannelEventCopy = std::vector<std::vector<ChannelEventInfo>>;

ChannelEventCopy CopyChannelEvents(const CProject& project);
void RestoreChannelEvents(CProject& project, const ChannelEventCopy& copy);

/// A line of the pick list, valid until events are added or removed.
struct ChannelEventListEntry {
    QString text;
    int channelNumber = 0;
    ChannelEventInfo* event = nullptr;
};

/// The events whose line contains the filter, which may hold wildcards; channel by channel.
std::vector<ChannelEventListEntry> ListChannelEvents(CProject& project, const QString& filter = {});
/// After the entry's event was edited.
void UpdateChannelEventText(const CProject& project, ChannelEventListEntry& entry);
