#include "ui/windows/list_layout_choice.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "config/ui/grid/texts.h"
#include "ui/toolkit/lists/x_list_view.h"
#include "ui/toolkit/printing/list_print_layout.h"

#include <QPointer>

bool ChooseSingleFrameLayout(XListView& view, ListLayoutSlot slot)
{
    const QPointer<XListView> alive(&view);
    if (!Connected<ListLayouts>().GetLayoutSelection(view, slot) || !alive)
        return false;
    if (!view.printOptions.printLayout || !view.printOptions.printLayout->IsMultiFrame())
        return true;
    ServiceMessage(text::GridMultipleFrames);
    return false;
}
