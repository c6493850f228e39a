#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ServiceNotInstalled{3579, "ZELK service not installed"};
inline constexpr Text ServiceNotRunning{3580, "ZELK service installed, but not running"};
inline constexpr Text ServiceManagerUnreachable{
    3581, "systemd does not answer! Log in to this computer as the service's user, without su or sudo"};
inline constexpr Text ServiceIsRunning{3582, "ZELK service is running"};
inline constexpr Text ServiceStillRunning{3583, "ZELK service is still running. Must be stopped before uninstall"};
inline constexpr Text CloseProjectsForService{3586,
                                              "You have to close all projects before activating the ZELK service!!!"};
inline constexpr Text ServiceTopic{24145, "Service"};
} // namespace text
