#include "engine/project/math/sample_window.h"

#include "common/numbers/numeric.h"

#include <algorithm>

#include "common/formula/exact_faults.h"

namespace {

constexpr double SpareSamples = 5;
/// A longer window grows as it fills.
constexpr double MostSamplesReserved = 1 << 20;

} // namespace

SampleWindow::SampleWindow(double seconds, double scanInterval) : m_seconds(std::max(seconds, scanInterval))
{
    const double scans = scanInterval > 0 ? m_seconds / scanInterval : 0;
    m_expectedSize = static_cast<std::size_t>(std::fmin(scans + SpareSamples, MostSamplesReserved));
}

void SampleWindow::Reserve()
{
    if (m_ring.size() < m_expectedSize)
        Grow(m_expectedSize);
}

void SampleWindow::Clear()
{
    m_first = 0;
    m_count = 0;
    m_sum = 0;
    m_sumError = 0;
    m_extremesKnown = false;
}

void SampleWindow::DropOld(TimeValue now, bool keepEdge)
{
    const double oldestAge = m_seconds + (keepEdge ? ScanTimeTolerance : -ScanTimeTolerance);
    while (m_count > 0 && now - Oldest().time >= oldestAge) {
        const float value = Oldest().value;
        AddToSum(-value);
        m_extremesKnown &= value != m_extremes.smallest && value != m_extremes.largest;
        m_first = Place(1);
        --m_count;
    }
    if (m_count == 0 || now < Newest().time - ScanTimeTolerance)
        Clear();
}

void SampleWindow::Add(TimeValue time, double value)
{
    if (!(std::fabs(value) <= LargestFloat))
        return;
    if (m_count == m_ring.size())
        Grow(std::max(m_expectedSize, m_count + m_count / 2));
    const auto sample = static_cast<float>(value);
    m_ring[Place(m_count++)] = {time, sample};
    AddToSum(sample);
    m_extremes = {std::min(m_extremes.smallest, sample), std::max(m_extremes.largest, sample)};
}

SampleWindow::Extremes SampleWindow::FindExtremes()
{
    if (!m_extremesKnown) {
        m_extremes = {Oldest().value, Oldest().value};
        for (std::size_t age = 1; age < m_count; ++age)
            m_extremes = {std::min(m_extremes.smallest, At(age).value), std::max(m_extremes.largest, At(age).value)};
        m_extremesKnown = true;
    }
    return m_extremes;
}

std::size_t SampleWindow::Place(std::size_t age) const
{
    const std::size_t place = m_first + age;
    return place < m_ring.size() ? place : place - m_ring.size();
}

void SampleWindow::Grow(std::size_t size)
{
    std::rotate(m_ring.begin(), m_ring.begin() + static_cast<std::ptrdiff_t>(m_first), m_ring.end());
    m_first = 0;
    m_ring.resize(size);
}

void SampleWindow::AddToSum(double value)
{
    const double sum = m_sum + value;
    m_sumError += std::fabs(m_sum) >= std::fabs(value) ? (m_sum - sum) + value : (value - sum) + m_sum;
    m_sum = sum;
}
