#pragma once

#include "features/value_windows/paint/numeric/num_records.h"

/// Selecting one run of records with the mouse.
class RowSelector {
public:
    explicit RowSelector(std::optional<RecordSpan>& selection) : m_selection(selection) {}

    void Press(std::int64_t record, bool extend);
    void DragTo(std::int64_t record);
    void Release() { m_anchor.reset(); }
    void Clear();

private:
    std::optional<RecordSpan>& m_selection;
    std::optional<std::int64_t> m_anchor; ///< where the drag began
};
