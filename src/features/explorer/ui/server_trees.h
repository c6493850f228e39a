#pragma once

// The explorer's groups on the servers that a client is connected to. GUI thread only.

#include "engine/settings/explorer/project_tree_settings.h"

#include <QStringList>

#include <map>

/// The entries of each connection.
using ServerTrees = std::map<int, std::vector<PVTreeItemInfo>>;

std::vector<int> ConnectedServers();
/// Asks each server. Its entries are moved below the root of this caption and, when there are several servers, below
/// a group with the server's name. One that does not answer has none.
ServerTrees LoadServerProjectTrees(const QString& rootCaption);
