#pragma once

#include "common/time/calendar.h"

#include <functional>

class XListCtrl;

/// The "Mark lines" command: lets the user change the span, then selects or deselects the rows whose time lies in it.
/// The other rows keep their state. GUI thread only.
void MarkTimeSpan(XListCtrl& list, TimeRange span, const std::function<TimeValue(int row)>& timeOfRow);
