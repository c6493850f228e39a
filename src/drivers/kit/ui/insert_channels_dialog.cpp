#include "drivers/kit/ui/insert_channels_dialog.h"

#include "drivers/kit/ui/marked_list_ctrl.h"

namespace {

constexpr int MostNewChannels = 256;
constexpr int HighestAddress = 999999;

} // namespace

DialogInsertChannels::DialogInsertChannels(int startAddress, int dataFormat, const QStringList& formats)
    : XDialog("Insert channels"), address(startAddress), format(dataFormat)
{
    Body().Number(IdCount, "Number of channels:", count).Range(1, MostNewChannels);
    Body()
        .Group("Insert position:")
        .Radios({}, position,
                {{IdAtStart, "Before first channel"},
                 {IdBeforeMarked, "Before first marked channel"},
                 {IdAtEnd, "After last channel"}});
    Body().Number(IdAddress, "Start address:", address).Range(0, HighestAddress);
    Body().Choice(IdFormat, "Data format:", format, formats);
}

int DialogInsertChannels::RowIn(const MarkedListCtrl& list) const
{
    const int end = list.GetItemCount();
    int row = position == Position::AtEnd ? end : 0;
    while (position == Position::BeforeMarked && row < end && !list.IsMarked(row))
        ++row;
    return row;
}
