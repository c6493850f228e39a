#include "workbench/dialogs/z_position_dialog.h"

#include <algorithm>

DialogSWZPosition::DialogSWZPosition() : XDialog("Z-Position")
{
    Body().Radios({}, m_choice,
                  {{IdToTop, "Move item to the top"},
                   {IdToBottom, "Move item to the bottom"},
                   {IdOneUp, "Move item one level to the top"},
                   {IdOneDown, "Move item one level to the bottom"}});
}

int DialogSWZPosition::NewIndex(int index, int count) const
{
    const std::array places{count - 1, 0, std::min(index + 1, count - 1), std::max(index - 1, 0)};
    return places.at(m_choice);
}
