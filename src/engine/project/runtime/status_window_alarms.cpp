#include "engine/project/runtime/status_window_alarms.h"

#include "common/time/clock.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/model/state/view_state.h"

namespace {

constexpr Color GroupAlarmColor = Rgb(255, 0, 0);
constexpr Color GroupUnacknowledgedColor = Rgb(255, 255, 0);
constexpr int BlinkDarkening = -96;

void AddToGroupState(AlarmColor& state, const AlarmColor& member)
{
    const bool unacknowledged = member.ackState == AckState::Unacknowledged;
    if (member.active) {
        if (!state.active || state.ackState == AckState::None || unacknowledged)
            state.ackState = member.ackState;
        state.active = true;
    } else if (!state.active && unacknowledged) {
        state.ackState = AckState::Unacknowledged;
    }
}

Color LedColor(CProject& project, const StatusItemLink& link, AlarmColor state, TimeValue now)
{
    const bool isGroup = !link.channels.empty();
    for (std::size_t place = 1; place < link.channels.size(); ++place) {
        if (const Channel* member = project.channels.Find(link.channels[place]))
            AddToGroupState(state, GetAlarmColor(*member, link.selector));
    }

    const bool gone = !state.active && isGroup && state.ackState == AckState::Unacknowledged;
    const bool blinks = state.active && state.ackState != AckState::Acknowledged;
    // Scans that come every second refresh the page often enough by themselves. Before others, the lamp has to follow
    // an acknowledgement.
    if ((blinks || gone) && project.settings.interval.seconds > 1)
        project.views.blinkRequested = true;
    if (!state.active)
        return gone ? GroupUnacknowledgedColor : link.idleColor.value_or(state.color);
    const Color color = isGroup ? GroupAlarmColor : state.color;
    if (!blinks)
        return color;
    return static_cast<std::int64_t>(now) % 2 != 0 ? AdjustColor(color, BlinkDarkening, BlinkDarkening, BlinkDarkening)
                                                   : color;
}

void RefreshItem(CProject& project, StatusWindowPage& page, const StatusItemLink& link, TimeValue now)
{
    const std::scoped_lock lock(project.history.lock, ChannelAlarmLock());
    const Channel* channel = project.channels.Find(link.channelNumber);
    if (!channel)
        return;
    if (link.selector < 0)
        page.RefreshItemValue(link.itemId, *channel, std::nullopt);
    else if (link.kind == StatusItemLink::Kind::Led)
        page.SetItemColor(link.itemId, LedColor(project, link, GetAlarmColor(*channel, link.selector), now));
    else if (link.kind == StatusItemLink::Kind::Value)
        page.RefreshItemValue(link.itemId, *channel, GetAlarmColor(*channel, link.selector).active);
}

} // namespace

void UpdateStatusWindowAlarms(CProject& project, StatusWindowPage& page)
{
    project.views.blinkRequested = false;
    const TimeValue now = GetLocalTimeSeconds();
    bool anyLink = false;
    for (const StatusItemLink& link : page.Links()) {
        if (link.channelNumber == 0)
            continue;
        anyLink = true;
        RefreshItem(project, page, link, now);
    }
    if (page.NeedsRedraw() || anyLink)
        page.Redraw();
}
