#pragma once

#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/hooks/remote_messages.h"

// How a remote view follows its project on the server. GUI thread; a faulty payload throws `BadPayload`.

struct RemoteFrame;

/// A message that does not concern a view's data changes nothing.
void UpdateView(CProject& view, ZClientMessage message, const RemoteFrame& frame);
/// From its server's whole list.
void TakeAlarmsOfView(CProject& view, const std::vector<AlarmMessageInfo>& alarms);
