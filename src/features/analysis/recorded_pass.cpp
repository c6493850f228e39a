#include "features/analysis/recorded_pass.h"

namespace {

constexpr int ScansPerReport = 256;
constexpr std::chrono::milliseconds CatchUpSlice{50};

} // namespace

RecordedPass::RecordedPass(const CProject& project, RecordedDataReader& reader, TimeRange range,
                           std::optional<Text> caption)
    : m_project(project), m_reader(reader), m_range(range)
{
    const std::int64_t first = reader.FindTime(range.first);
    if (caption)
        m_window.emplace(*caption, static_cast<double>(std::max<std::int64_t>(reader.FindTime(range.last) - first, 1)));
    if (!reader.SeekBlock(first))
        return;
    // Formulas may need hours of scans before the range.
    while (!reader.CatchUp(std::chrono::steady_clock::now() + CatchUpSlice) && ReportProgress()) {
    }
}

bool RecordedPass::Next()
{
    while (!m_cancelled && (m_scansRead % ScansPerReport != 0 || ReportProgress())) {
        if (!m_reader.Next() || m_reader.Time() > m_range.last)
            return false;
        ++m_scansRead;
        if (m_reader.Time() >= m_range.first) // It is not after the clock was set back.
            return true;
    }
    return false;
}

bool RecordedPass::ReportProgress()
{
    if (m_window)
        m_cancelled = !m_window->Update(static_cast<double>(m_scansRead));
    else
        PumpOneMessage();
    m_cancelled = m_cancelled || m_project.document.closing;
    return !m_cancelled;
}
