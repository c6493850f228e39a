#include "features/printing/ui/designer/item_dialog_base.h"

LayoutItemDialog::LayoutItemDialog(const UiText& title, const LayoutItem& item)
    : XDialog(title), m_item(item), m_width(item.Width()), m_height(item.Height())
{
}

Form LayoutItemDialog::AddPosition(std::optional<int> leastSize)
{
    Form group = Body().Group("Position");
    Form columns = group.Row();
    const auto add = [](Form& form, int id, const char* label, double& value, int least) {
        form.Number(id, label, value).Range(least, FarthestPosition).Decimals(1).Unit("mm");
    };
    Form corner = columns.Column();
    add(corner, IdLeft, "Left:", m_item.left, -FarthestPosition);
    add(corner, IdTop, "Top:", m_item.top, -FarthestPosition);
    if (leastSize) {
        Form size = columns.Column();
        add(size, IdWidth, "Width:", m_width, *leastSize);
        add(size, IdHeight, "Height:", m_height, *leastSize);
    }
    return columns;
}

bool LayoutItemDialog::Edit(LayoutItem& target)
{
    if (DoModal() != IdOk)
        return false;
    m_item.right = m_item.left + m_width;
    m_item.bottom = m_item.top + m_height;
    if (!Apply())
        return false;
    target = m_item;
    return true;
}
