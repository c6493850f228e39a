#include "features/printing/ui/printing_feature.h"

#include "common/connector.h"
#include "features/printing/ui/layout_selection.h"

std::shared_ptr<void> RegisterPrintLayouts()
{
    struct Feature {
        LayoutSelection selection;
        Connection<PrintLayouts> connection{selection};
    };
    return std::make_shared<Feature>();
}
