#include "workbench/windows/list_layout_choice.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/printing/list_print_layout.h"
#include "workbench/texts.h"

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
