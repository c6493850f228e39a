#pragma once

#include "toolkit/dialogs/x_dialog.h"

class MarkedListCtrl;

/// Asks for a run of channels with consecutive addresses. Set the fields, and read them after IdOk. GUI thread.
class DialogInsertChannels : public XDialog {
public:
    enum : int {
        IdCount = 3219,
        IdAtStart = 2971,
        IdBeforeMarked = 3797,
        IdAtEnd = 2973,
        IdAddress = 3018,
        IdFormat = 3532
    };
    enum class Position {
        AtStart,
        BeforeMarked,
        AtEnd
    };

    /// `formats` are the names of the data formats.
    DialogInsertChannels(int startAddress, int dataFormat, const QStringList& formats);

    /// The row of the list before which the channels go.
    int RowIn(const MarkedListCtrl& list) const;

    int count = 1;
    Position position = Position::AtEnd;
    int address;
    int format; ///< Its index in the list.
};
