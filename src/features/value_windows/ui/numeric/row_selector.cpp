#include "features/value_windows/ui/numeric/row_selector.h"

#include <algorithm>

namespace {

RecordSpan Between(std::int64_t one, std::int64_t other)
{
    return {std::min(one, other), std::abs(one - other) + 1};
}

} // namespace

void RowSelector::Press(std::int64_t record, bool extend)
{
    m_anchor.reset();
    if (m_selection && (extend ? m_selection->Contains(record) : m_selection->first == record)) {
        m_selection.reset();
    } else if (m_selection && extend) {
        m_selection = Between(record, record < m_selection->first ? m_selection->Last() : m_selection->first);
    } else {
        m_selection = Between(record, record);
        if (!extend)
            m_anchor = record;
    }
}

void RowSelector::DragTo(std::int64_t record)
{
    if (m_anchor)
        m_selection = Between(*m_anchor, record);
}

void RowSelector::Clear()
{
    m_selection.reset();
    m_anchor.reset();
}
