#include "engine/project/saving/pending_saves.h"

PendingSaves::Ticket::Ticket(PendingSaves& owner, const QUuid& project, SaveKind kind, std::size_t bytes)
    : m_owner(owner), m_key(project, kind), m_bytes(bytes)
{
    const std::scoped_lock lock(m_owner.m_mutex);
    ++m_owner.m_counts[m_key];
    ++m_owner.m_count;
    m_owner.m_bytes += m_bytes;
}

PendingSaves::Ticket::~Ticket()
{
    const std::scoped_lock lock(m_owner.m_mutex);
    if (--m_owner.m_counts[m_key] == 0)
        m_owner.m_counts.erase(m_key);
    --m_owner.m_count;
    m_owner.m_bytes -= m_bytes;
}

bool PendingSaves::Has(const QUuid& project, SaveKind kind) const
{
    const std::scoped_lock lock(m_mutex);
    return m_counts.contains({project, kind});
}

std::size_t PendingSaves::Count() const
{
    const std::scoped_lock lock(m_mutex);
    return m_count;
}

std::size_t PendingSaves::Bytes() const
{
    const std::scoped_lock lock(m_mutex);
    return m_bytes;
}
