#include "engine/project/events/channel_event_edit.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/events/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/event_state.h"
#include "engine/settings/users/users.h"
#include "platform/file_error.h"

#include <algorithm>

namespace {

constexpr Color NewEventColor = Rgb(0, 128, 0);
constexpr int RightAboveCursor = 3;

bool LivesElsewhere(const CProject& project)
{
    return project.IsRemoteView() || project.settings.origin == ProjectOrigin::BatchFile;
}

ChannelEventHome& HomeOf(const CProject& project)
{
    return project.IsRemoteView() ? Connected<ChannelEventHome>() : Connected<BatchEventHome>();
}

struct WaitingEvent {
    QUuid project;       ///< Whoever saves a server's configuration has its views opened anew.
    bool isView = false; ///< A local copy has the same GUID.
    int channelId = 0;
    ChannelEventInfo event;
    double nextTry = 0;
};

std::vector<WaitingEvent> waitingEvents;

/// A remote user may have gone without a word.
bool IsReserved(const CProject& project)
{
    constexpr double LongestEditSeconds = 1800;
    const TimeValue start = project.events.eventEditStart;
    return start != 0 && GetPerformanceSeconds() - start <= LongestEditSeconds;
}

bool IsBeingEdited(const CProject& project)
{
    if (project.events.eventEditStart != 0)
        return IsReserved(project);
    const QString path = GetChannelEventFileName(project);
    return FileExists(path) && !OpenFileShared(path, platform::OpenMode::ReadWrite) &&
           platform::LastFileError() == platform::FileError::SharingViolation;
}

/// An event that `hasWaited` was promised to the user, and outlasts a server that does not answer for a while.
bool AddAndStore(CProject& project, Channel& channel, ChannelEventInfo event, bool hasWaited = false)
{
    using enum ChannelEventHome::Reservation;
    constexpr double RetrySeconds = 5;
    const bool elsewhere = LivesElsewhere(project);
    const auto reservation = elsewhere ? HomeOf(project).Fetch(project) : Granted;
    const bool waits = project.IsRemoteView() && (reservation == InUse || (reservation == Failed && hasWaited));
    if (waits)
        waitingEvents.push_back({project.settings.guid, true, channel.settings.uniqueId, std::move(event),
                                 GetPerformanceSeconds() + RetrySeconds});
    if (project.IsRemoteView() && reservation != Granted)
        return waits;
    // Another program may have edited the file, which is written as a whole.
    if (!elsewhere)
        ReloadChannelEvents(project);
    else if (reservation == Granted)
        ReadChannelEvents(project);
    AddChannelEvent(channel, std::move(event), &project);
    project.run.serviceJobs.Set(ServiceJob::RecordedDataChanged);
    const bool stored = StoreChannelEvents(project);
    if (!stored && project.IsRemoteView())
        HomeOf(project).Release(project);
    return stored;
}

/// What somebody else has stored since this program has read or written the events. A server's reservation keeps others
/// out, but expires, and there is none for the first events.
bool ReadEditsOfOthers(CProject& project)
{
    if (!LivesElsewhere(project))
        return ReloadChannelEvents(project);
    return HomeOf(project).Fetch(project) == ChannelEventHome::Reservation::Granted &&
           ReadChannelEvents(project) == ChannelEventsRead::Read;
}

using Events = std::vector<ChannelEventInfo>;

Events Without(Events events, const Events& removed)
{
    for (const ChannelEventInfo& event : removed) {
        if (const auto found = std::ranges::find(events, event); found != events.end())
            events.erase(found);
    }
    return events;
}

/// Has `events` change as `ours` have since `before`.
Events Repeat(const Events& events, const Events& before, const Events& ours)
{
    Events changed = Without(events, Without(before, ours));
    std::ranges::move(Without(ours, before), std::back_inserter(changed));
    std::ranges::stable_sort(changed, {}, &ChannelEventInfo::time);
    return changed;
}

std::nullptr_t RefuseAsInUse()
{
    ServiceMessage(text::EventFileInUse);
    return nullptr;
}

} // namespace

bool StoreChannelEvents(CProject& project)
{
    return SaveChannelEvents(project) && (!LivesElsewhere(project) || HomeOf(project).Store(project));
}

bool AddEventBetweenEdits(CProject& project, Channel& channel, ChannelEventInfo event)
{
    if (!IsBeingEdited(project))
        return AddAndStore(project, channel, std::move(event));
    waitingEvents.push_back(
        {project.settings.guid, project.IsRemoteView(), channel.settings.uniqueId, std::move(event)});
    return true;
}

void AddWaitingEvents(CProject& project)
{
    if (waitingEvents.empty() || IsBeingEdited(project))
        return;
    std::vector<WaitingEvent> due;
    const double now = GetPerformanceSeconds();
    std::erase_if(waitingEvents, [&](WaitingEvent& waiting) {
        const bool isDue = waiting.project == project.settings.guid && waiting.isView == project.IsRemoteView() &&
                           now >= waiting.nextTry;
        if (isDue)
            due.push_back(std::move(waiting));
        return isDue;
    });
    for (WaitingEvent& waiting : due) {
        if (Channel* channel = FindChannelById(project, waiting.channelId))
            AddAndStore(project, *channel, std::move(waiting.event), true);
    }
}

std::unique_ptr<ChannelEventEdit> ChannelEventEdit::Begin(CProject& project)
{
    using enum ChannelEventHome::Reservation;
    if (IsReserved(project))
        return RefuseAsInUse();
    const auto reservation = LivesElsewhere(project) ? HomeOf(project).Fetch(project) : Granted;
    if (reservation != Granted)
        return reservation == InUse ? RefuseAsInUse() : nullptr;

    const QString path = GetChannelEventFileName(project);
    platform::File lock;
    if (FileExists(path)) {
        if (LivesElsewhere(project))
            ReadChannelEvents(project);
        else
            ReloadChannelEvents(project);
        lock = OpenFileShared(path, platform::OpenMode::ReadWrite, platform::Share::DenyWrite);
        if (!lock) {
            if (LivesElsewhere(project))
                HomeOf(project).Release(project);
            return RefuseAsInUse();
        }
    }
    return std::unique_ptr<ChannelEventEdit>(new ChannelEventEdit(project, std::move(lock)));
}

ChannelEventEdit::ChannelEventEdit(CProject& project, platform::File lock)
    : m_project(project), m_lock(std::move(lock)), m_channelIds(ChannelIds(project)), m_undo(CopyChannelEvents(project))
{
    project.events.eventEditStart = GetPerformanceSeconds();
}

ChannelEventEdit::~ChannelEventEdit()
{
    m_project.events.eventEditStart = 0;
    if (m_committed)
        return;
    Undo();
    if (LivesElsewhere(m_project))
        HomeOf(m_project).Release(m_project);
}

void ChannelEventEdit::Undo()
{
    const auto renumbering = FollowChannels(m_channelIds, m_project);
    if (!renumbering)
        return RestoreChannelEvents(m_project, m_undo);
    ChannelEventCopy events(m_project.channels.Count());
    for (int position = 0; position < std::ssize(m_undo); ++position) {
        if (const int number = (*renumbering)(position + 1); number > 0)
            events[number - 1] = std::move(m_undo[position]);
    }
    RestoreChannelEvents(m_project, events);
    // Whoever has changed the channels could not write the file.
    m_lock.Close();
    if (!LivesElsewhere(m_project) && !StoreChannelEvents(m_project))
        ServiceMessage(text::OperationFailed);
}

ChannelEventInfo* ChannelEventEdit::Find(ChannelEventRef event) const
{
    Channel* channel = m_project.channels.Find(event.channelNumber);
    const bool exists = channel && event.index >= 0 && event.index < std::ssize(channel->events);
    return exists ? &channel->events[event.index] : nullptr;
}

ChannelEventRef ChannelEventEdit::RefOf(const ChannelEventListEntry& entry) const
{
    return {entry.channelNumber, static_cast<int>(entry.event - Find({entry.channelNumber, 0}))};
}

ChannelEventRef ChannelEventEdit::Add(int channelNumber, TimeValue time)
{
    Channel* channel = m_project.channels.Find(channelNumber);
    if (!channel)
        return {};
    const LoginInfo user = IsUserAdministrationActive() ? GetLoginInfo() : LoginInfo();
    const ChannelEventInfo& event =
        AddChannelEvent(*channel, {time, LoadResourceText(text::NewChannelEvent), NewEventColor, RightAboveCursor,
                                   user.name, user.userId});
    const ChannelEventRef added{channelNumber, static_cast<int>(&event - channel->events.data())};
    for (ChannelEventRef& earlier : m_addedNow) {
        if (earlier.channelNumber == channelNumber && earlier.index >= added.index)
            ++earlier.index;
    }
    m_addedNow.push_back(added);
    m_addedEvents.emplace_back(channelNumber, event);
    return added;
}

void ChannelEventEdit::Remove(ChannelEventRef event)
{
    if (!MayRemove() || !Find(event))
        return;
    std::vector<ChannelEventInfo>& events = m_project.channels.Find(event.channelNumber)->events;
    events.erase(events.begin() + event.index);
    std::erase(m_addedNow, event);
    for (ChannelEventRef& added : m_addedNow) {
        if (added.channelNumber == event.channelNumber && added.index > event.index)
            --added.index;
    }
}

void ChannelEventEdit::RemoveAll()
{
    if (!MayRemove())
        return;
    ClearChannelEvents(m_project);
    m_addedNow.clear();
}

bool ChannelEventEdit::MayRemove()
{
    return !TheAuditTrail().IsActive();
}

bool ChannelEventEdit::MayChange(ChannelEventRef event) const
{
    return Find(event) && (MayRemove() || std::ranges::count(m_addedNow, event) > 0);
}

bool ChannelEventEdit::Commit()
{
    if (ChannelIds(m_project) == m_channelIds) {
        m_lock.Close();
        m_committed = Store();
    }
    if (!m_committed) {
        ServiceMessage(text::OperationFailed);
        return false;
    }
    for (const auto& [channelNumber, event] : m_addedEvents)
        AuditChannelEvent(m_project, channelNumber, event);
    m_project.run.serviceJobs.Set(ServiceJob::RecordedDataChanged);
    if (!m_project.IsRemoteView())
        Connected<RemoteServer>().ZServNotifyProjectClients(m_project, ZCLIENT_MSG_SET_DOCUMENT_FLAG);
    // A view may have been opened anew meanwhile.
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project.get() != &m_project && project->settings.guid == m_project.settings.guid)
            project->run.serviceJobs.Set(ServiceJob::ReadChannelEvents);
    }
    return true;
}

bool ChannelEventEdit::Store()
{
    const ChannelEventCopy ours = CopyChannelEvents(m_project);
    if (ReadEditsOfOthers(m_project)) {
        ChannelEventCopy events = CopyChannelEvents(m_project);
        for (std::size_t position = 0; position < events.size(); ++position)
            events[position] = Repeat(events[position], m_undo[position], ours[position]);
        RestoreChannelEvents(m_project, events);
    }
    if (StoreChannelEvents(m_project))
        return true;
    // The user goes on with them.
    RestoreChannelEvents(m_project, ours);
    return false;
}

Color ShiftEventColor(Color chosen, int random)
{
    constexpr int FirstShift = 100;
    constexpr int RandomPerShift = 320;
    constexpr int Middle = 128;
    const int digits = FirstShift + random / RandomPerShift;
    const auto inwards = [](int part, int distance) { return part <= Middle ? distance : -distance; };
    return AdjustColor(chosen, inwards(RedOf(chosen), digits / 100), inwards(GreenOf(chosen), digits / 10 % 10),
                       inwards(BlueOf(chosen), digits % 10));
}
