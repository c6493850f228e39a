#pragma once

#include "engine/project/events/channel_events.h"
#include "platform/file.h"

#include <memory>

/// Where the channel events of a remote view really live: `Connected<ChannelEventHome>()`.
/// Unconnected, such events cannot be edited. GUI thread.
class ChannelEventHome {
public:
    enum class Reservation {
        Granted,
        InUse,
        Failed
    };

    virtual ~ChannelEventHome() = default;

    /// Puts the event file where the project expects it. A server keeps other users out from then on.
    virtual Reservation Fetch(CProject&) { return Reservation::Failed; }
    /// Puts the saved event file into the batch file, or sends it to the server, which ends the reservation.
    virtual bool Store(CProject&) { return false; }
    virtual void Release(CProject&) {}
};

/// The same for a project that was opened from a batch file.
class BatchEventHome : public ChannelEventHome {};

/// Saves the events, also where they really live. GUI thread.
bool StoreChannelEvents(CProject& project);

/// For an event that no user has typed. While somebody edits the project's events, it waits: they are named by their
/// places, and the editor's list replaces the file. False when it cannot be stored. GUI thread.
bool AddEventBetweenEdits(CProject& project, Channel& channel, ChannelEventInfo event);
/// For the main tick, once the edit has ended.
void AddWaitingEvents(CProject& project);

/// Names an event among those of a project until events are added or removed.
struct ChannelEventRef {
    int channelNumber = 0;
    int index = 0;

    bool operator==(const ChannelEventRef&) const = default;
};

/// The user's editing of a project's channel events. It keeps others out while it lives, and undoes all that was not
/// committed. GUI thread.
class ChannelEventEdit {
public:
    /// Null when somebody else is editing, which the user is told, or when the events cannot be fetched.
    static std::unique_ptr<ChannelEventEdit> Begin(CProject& project);
    ~ChannelEventEdit();

    CProject& Project() const { return m_project; }
    /// Null when there is no such event.
    ChannelEventInfo* Find(ChannelEventRef event) const;
    ChannelEventRef RefOf(const ChannelEventListEntry& entry) const;

    /// With the default text and look, in the name of the logged-in user.
    ChannelEventRef Add(int channelNumber, TimeValue time);
    void Remove(ChannelEventRef event);
    void RemoveAll();

    /// Electronic records keep their events: none is removed, and only those added in this edit may be changed.
    static bool MayRemove();
    bool MayChange(ChannelEventRef event) const;

    /// Saves, audits the added events and tells who else shows the project. A failure is reported; it is one, too, when
    /// somebody has inserted or removed channels meanwhile, as the edit names them by number.
    bool Commit();

private:
    ChannelEventEdit(CProject& project, platform::File lock);
    void Undo();
    /// Keeps what somebody else has stored meanwhile.
    bool Store();

    CProject& m_project;
    platform::File m_lock;
    std::vector<int> m_channelIds;
    ChannelEventCopy m_undo;
    std::vector<ChannelEventRef> m_addedNow;
    std::vector<std::pair<int, ChannelEventInfo>> m_addedEvents; ///< with their channel numbers
    bool m_committed = false;
};

/// A shade beside the chosen colour, by which the text can be told from a curve. `random` is 0 to 32767.
Color ShiftEventColor(Color chosen, int random);
