#pragma once

#include "drivers/opc/ui/item_list_ctrl.h"
#include "drivers/s7/s7_settings.h"

/// Edits the variables that an S7 device reads, or those that it writes. GUI thread.
class S7ListCtrl : public OPCItemListOf<S7ChannelInfo> {
public:
    enum class Direction {
        Read,
        Write
    };
    /// The columns on which others depend, and those.
    enum Cell : int {
        AreaCell = 1,
        BlockCell,
        AddressCell,
        TypeCell,
        BitOrLengthCell,
    };

    S7ListCtrl(Direction direction, S7Channels& channels, bool readOnly);

    /// Asks for a run of new channels.
    void InsertChannels();

protected:
    bool CanEditCell(int row, int column) override;
    void OnCellChoiceSelected(int row, int column, int index) override;
    bool OnColumnClick(int column) override;

private:
    void ShowCell(int row, int column);
    void ShowDependentCells(int row);
    /// Of the area or the type.
    void ChooseForMarked(int column);

    const bool m_readOnly;
};
