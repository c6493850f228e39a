#pragma once

#include "toolkit/dialogs/x_dialog.h"

/// Asks where an item is to go among those that cover each other.
class DialogSWZPosition : public XDialog {
public:
    enum ControlId {
        IdToTop = 3802,
        IdToBottom,
        IdOneUp,
        IdOneDown
    };

    DialogSWZPosition();

    /// After OK: the item's new place in a list whose later items cover the earlier ones.
    int NewIndex(int index, int count) const;

private:
    int m_choice = 0;
};
