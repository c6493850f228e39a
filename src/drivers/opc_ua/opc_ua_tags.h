#pragma once

#include "drivers/opc_ua/client/session.h"
#include "drivers/opc_ua/opc_ua_settings.h"

/// A server may number its namespaces anew. The channels follow them; one whose namespace is gone is looked for again.
void FollowNamespaces(const QStringList& now, OPCUADeviceInfo& settings);

/// Finds the nodes of all channels that have only a tag. Gives the tags that the server does not know; nothing when it
/// gave no answer. Waits for it.
std::optional<QStringList> ResolveTags(opcua::Session& session, OPCUADeviceInfo& settings);
