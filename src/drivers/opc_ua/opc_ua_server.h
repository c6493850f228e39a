#pragma once

#include "drivers/opc_ua/client/session.h"
#include "drivers/opc_ua/opc_ua_settings.h"

/// Asks the server for its endpoints, and chooses one and a way to log in. Waits for it. Nothing when it offers no
/// open channel with the wanted login; `LastDeviceError` then has the reason.
std::optional<opcua::SessionOptions> ChooseEndpoint(const OPCUAServerAccess& access);

/// Logs in and waits for the outcome. Null after a failure, with the reason in `LastDeviceError`.
std::shared_ptr<opcua::Session> ConnectToServer(const opcua::SessionOptions& options);
std::shared_ptr<opcua::Session> ConnectToServer(const OPCUAServerAccess& access);
