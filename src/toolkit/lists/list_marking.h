#pragma once

#include "common/time/calendar.h"

#include <QHash>
#include <QStringList>

#include <functional>

class XListCtrl;

/// Selects or deselects the rows that are meant; the others keep their state. GUI thread only.
void SelectRowsIf(XListCtrl& list, const std::function<bool(int row)>& isMeant, bool select = true);

/// What the selected rows of a list show, so that they can be selected again once the list has been filled anew. GUI
/// thread only.
class KeptSelection {
public:
    KeptSelection() = default;
    explicit KeptSelection(const XListCtrl& list);

    void Restore(XListCtrl& list);

private:
    QHash<QStringList, int> m_counts; ///< of rows that show the same texts
};

/// The "Mark lines" command: lets the user change the span, then selects or deselects the rows whose time lies in it.
/// The other rows keep their state. GUI thread only.
void MarkTimeSpan(XListCtrl& list, TimeRange span, const std::function<TimeValue(int row)>& timeOfRow);
