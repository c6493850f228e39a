#include "engine/project/saving/pending_saves.h"

PendingSaves::Ticket::Ticket(PendingSaves& owner, const QUuid& project, SaveKind kind, std::size_t bytes)
    : m_owner(owner), m_key(project, kind), m_bytes(bytes)
{
    const std::scoped_lock lock(m_owner.m_mutex);
    m_number = ++m_owner.m_lastNumber;
    m_owner.m_numbers[m_key].insert(m_number);
    ++m_owner.m_count;
    m_owner.m_bytes += m_bytes;
}

PendingSaves::Ticket::~Ticket()
{
    const std::scoped_lock lock(m_owner.m_mutex);
    std::set<std::uint64_t>& numbers = m_owner.m_numbers[m_key];
    numbers.erase(m_number);
    if (numbers.empty())
        m_owner.m_numbers.erase(m_key);
    --m_owner.m_count;
    m_owner.m_bytes -= m_bytes;
}

bool PendingSaves::Has(const QUuid& project, SaveKind kind) const
{
    const std::scoped_lock lock(m_mutex);
    return m_numbers.contains({project, kind});
}

std::uint64_t PendingSaves::LastNumber() const
{
    const std::scoped_lock lock(m_mutex);
    return m_lastNumber;
}

bool PendingSaves::HasUpTo(const QUuid& project, SaveKind kind, std::uint64_t number) const
{
    const std::scoped_lock lock(m_mutex);
    const auto found = m_numbers.find({project, kind});
    return found != m_numbers.end() && *found->second.begin() <= number;
}

std::size_t PendingSaves::Count() const
{
    const std::scoped_lock lock(m_mutex);
    return m_count;
}

std::size_t PendingSaves::CountWrites() const
{
    const std::scoped_lock lock(m_mutex);
    const auto deletions = m_numbers.find({QUuid(), SaveKind::DeleteFile});
    return m_count - (deletions == m_numbers.end() ? 0 : deletions->second.size());
}

std::size_t PendingSaves::Bytes() const
{
    const std::scoped_lock lock(m_mutex);
    return m_bytes;
}

void PendingSaves::NoteLoss(const QUuid& project)
{
    const std::scoped_lock lock(m_mutex);
    m_losses.insert(project);
}

bool PendingSaves::TakeLoss(const QUuid& project)
{
    const std::scoped_lock lock(m_mutex);
    return m_losses.erase(project) > 0;
}

void PendingSaves::NoteMissingValues(const QUuid& project)
{
    const std::scoped_lock lock(m_mutex);
    m_missingValues.insert(project);
}

bool PendingSaves::TakeMissingValues(const QUuid& project)
{
    const std::scoped_lock lock(m_mutex);
    return m_missingValues.erase(project) > 0;
}
