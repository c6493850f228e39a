#include "features/printing/ui/printing_feature.h"

#include "common/connector.h"
#include "features/printing/ui/designer/layout_frame.h"
#include "features/printing/ui/layout_selection.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

std::shared_ptr<void> RegisterPrintLayouts()
{
    struct Feature {
        LayoutSelection selection;
        Connection<PrintLayouts> connection{selection};
    };
    TheCommandRegistry().Application().Handle(Cmd::PrintLayout, [] { OpenLayoutDesigner(); });
    return std::make_shared<Feature>();
}
