#include "features/remote/central/ui/krs_feature.h"

#include "features/remote/central/ui/dialog_krs_settings.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

void RegisterCentralServerSettings()
{
    TheCommandRegistry().Application().Handle(Cmd::KrsSettings, [] { EditLocalKRSSettings(); });
}
