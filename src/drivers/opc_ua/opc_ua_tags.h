#pragma once

#include "drivers/opc_ua/client/session.h"
#include "drivers/opc_ua/opc_ua_settings.h"

/// Where a server that may have numbered its namespaces anew has the one that was at `index`. One that it lacks joins
/// `now`, since it may come back: no node is there until then.
int PlaceOfNamespace(int index, const QStringList& before, QStringList& now);
/// The same for all channels.
void FollowNamespaces(const QStringList& now, OPCUADeviceInfo& settings);

/// Finds the nodes of all channels that have only a tag. Gives the tags that the server does not know; nothing when it
/// gave no answer. Waits for it.
std::optional<QStringList> ResolveTags(opcua::Session& session, OPCUADeviceInfo& settings);
