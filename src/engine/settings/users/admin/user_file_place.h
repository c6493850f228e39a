#pragma once

#include "engine/settings/program/base_config_info.h"

struct UserFileMove {
    bool accepted = false;         ///< else the settings are as before, and the user knows why
    bool connectionFailed = false; ///< to the central server
    bool settingsChanged = false;  ///< the kind of place: local, network folder or central server
    bool userFileMoved = false;    ///< the user file has to be read again
};

/// Puts the settings for the place of the user administration into force. Asks before it turns to another
/// administration, offers to create a user file where there is none, and audits the change. GUI thread only.
UserFileMove MoveUserFile(const UserFileSettings& wanted);
