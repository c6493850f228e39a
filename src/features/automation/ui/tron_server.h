#pragma once

#include <QString>

#include <memory>

/// Serves the object /Tron under the name "Tron.ZELK" on the session bus, to the program's own Unix user, for as long
/// as the result lives. Null without a bus, or when another instance has the name. GUI thread.
[[nodiscard]] std::shared_ptr<void> RegisterTronServer();

/// The description that clients get, and that is installed.
QString TronInterfaceXml();
