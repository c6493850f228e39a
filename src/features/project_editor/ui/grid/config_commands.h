#pragma once

// The commands of the configuration window that ask the user something. GUI thread.

#include "features/project_editor/config_session.h"
#include "features/project_editor/paint/config_printout.h"
#include "toolkit/menus/command_set.h"

struct ConfigCmd {
    enum : CommandId {
        GroupManager = 33139,
        Paths = 33140,
        ProjectInfo = 33141,
        AutoFile = 33142,
        DataReduction = 33143,
        AutoTimes = 33144,
        AlarmSettings = 33145,
        Print = 33161,
        Extras = 33167,
        Defaults = 33200,
        Help = 33231,
        Automation = 33245,
        GetDeviceSettings = 33499,
        EnableChannelButtons = 33592,
        Search = 33611,
        ExportChannelTable = 33612,
        MathPlaceholders = 33613,
        Copy = 57634,
        Cut = 57635,
        Paste = 57637,
    };
};

void OnAddChannels(ConfigSession& session);
void OnPasteChannels(ConfigSession& session);
void OnGroupManager(ConfigSession& session);
void OnProjectInfo(ConfigSession& session);
void OnMathPlaceholders(ConfigSession& session);
void OnGetDeviceSettings(ConfigSession& session);
void OnExportChannelTable(ConfigSession& session);
void OnPrintConfiguration(ConfigSession& session);
