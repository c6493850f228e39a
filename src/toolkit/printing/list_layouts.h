#pragma once

#include "common/time/calendar.h"

#include <set>

class XListView;

/// The kinds of window for which a page layout is remembered.
enum class ListLayoutSlot {
    AlarmHistory = 5,
    Log = 6,
};

/// The page layouts of list windows. Unconnected, lists go to plain pages. GUI thread only.
class ListLayouts {
public:
    virtual ~ListLayouts() = default;

    /// Lets the user choose the layout for the view's `printOptions`. False when cancelled.
    virtual bool GetLayoutSelection(XListView&, ListLayoutSlot) { return true; }
    /// What the rows that are about to be printed cover, for the layout's texts and graphic frames.
    virtual void SetPrintScope(XListView&, TimeRange, const std::set<int>& /*channels*/) {}
};
