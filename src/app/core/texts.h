#pragma once

#include "common/texts.h"
#include "features/consumption/texts.h"
#include "features/export/texts.h"

namespace text {
inline constexpr Text AcquisitionStillActive{
    1403, "The data acquisition is still active.\nYou have to remove all measurement projects before closing ZELK!"};
inline constexpr Text AlreadyStarted{
    1456, "ZELK has already been started! Please check also other active RDP connections or sessions"};
inline constexpr Text NoActiveInstrument{1477, "No active instrument found in the device manager!"};
inline constexpr Text QuitQuestion{1555, "Quit ZELK?"};
inline constexpr Text RemoteConnectionStillActive{1650, "A remote connection is still active!"};
inline constexpr Text SmartQuitQuestion{1849, "Quit program and restart projects at next ZELK startup?"};
inline constexpr Text EresWithoutAdministrator{
    2406,
    "The ERES option is active, but no administrator has been defined yet.\nAudittrail and some other functions will not work without any user definitions."};
inline constexpr Text BatchSessionStillActive{2417, "Batch session is still active !!!"};
inline constexpr Text EmptyProjectTemplate{2560, "Empty project"};
inline constexpr Text SelectProjectTemplate{2561, "Select project template"};
inline constexpr Text CloseConfigurationWindowsFirst{
    2689, "Please close all (project) configuration windows before closing ZELK!"};
inline constexpr Text CloseScreenEditorFirst{2819,
                                             "Please close the editor for process visualization before closing ZELK!"};
inline constexpr Text ConnectingToCentralServer{2915, "Connecting to KRS..."};
inline constexpr Text ExplorerTemplate{3001, "Explorer"};
inline constexpr Text CloseAllWindowsFirst{3049, "Please close all windows before closing ZELK!"};
inline constexpr Text ConfigModeQuestion{3575, "Run ZELK in CONFIG mode? No batches or projects will be started."};
inline constexpr Text NormalButton{3576, "Normal"};
inline constexpr Text ServiceConfigurationMode{3585, "Service configuration mode!!!"};
inline constexpr Text ServiceOrClientQuestion{
    3827,
    "Service: Project is loaded into service and visible to all clients.\nClient: Loaded into this client only for historical operations"};
inline constexpr Text SelectTarget{3828, "Select target"};
inline constexpr Text LocalLoadHint{3831, "Local: Load historical project from drive"};
inline constexpr Text ServerLoadHint{3832, "Server: Load a project ON THAT server"};
inline constexpr Text WorkingFolderReadOnly{
    3835, "The working directory can not be written. ZELK needs write access for all ZELK users!!!"};
} // namespace text
