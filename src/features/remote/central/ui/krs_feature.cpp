#include "features/remote/central/ui/krs_feature.h"

#include "features/remote/central/krs_operations.h"
#include "features/remote/central/ui/dialog_krs_settings.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

std::shared_ptr<void> RegisterCentralServer(std::function<void()> reloadUserFile)
{
    TheCommandRegistry().Application().Handle(Cmd::KrsSettings, [] { EditLocalKRSSettings(); });
    return std::make_shared<KRSOperations>(std::move(reloadUserFile));
}
