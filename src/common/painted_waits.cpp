#include "common/painted_waits.h"

#include "common/connector.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "platform/wait_turns.h"

class PaintedWaits::JoinedDisplay : public ProgressDisplay {
public:
    ~JoinedDisplay() override
    {
        s_percent = 0;
        s_status.clear();
    }

    void SetPercent(int percent) override
    {
        s_percent = percent;
        if (s_current && s_current->m_window)
            s_current->m_window->SetPercent(percent);
    }

    void SetText(const QString& text) override
    {
        s_status = text;
        if (s_current && s_current->m_window)
            s_current->m_window->SetText(text);
    }

    bool IsCancelled() override { return s_current && !TakeTurn(); }

    // For a window that opens later.
    static inline int s_percent = 0;
    static inline QString s_status;
};

PaintedWaits::PaintedWaits(const PromptText& task) : m_task(task)
{
    m_acts = IsUserInterfaceThread() && !IsServiceMode() &&
             (!s_current || (!m_task.isEmpty() && s_current->m_task.isEmpty()));
    if (!m_acts)
        return;
    m_start = m_lastPaint = GetPerformanceSeconds();
    m_before = std::exchange(s_current, this);
    platform::SetWaitTurn(&PaintedWaits::TakeTurn);
}

PaintedWaits::~PaintedWaits()
{
    if (!m_acts)
        return;
    s_current = m_before;
    if (!m_before)
        platform::SetWaitTurn(nullptr);
}

std::unique_ptr<ProgressDisplay> PaintedWaits::JoinTask()
{
    const bool joins = IsUserInterfaceThread() && s_current && !s_current->m_task.isEmpty();
    return joins ? std::make_unique<JoinedDisplay>() : nullptr;
}

bool PaintedWaits::TakeTurn()
{
    constexpr double PaintSeconds = 0.03;
    PaintedWaits& waits = *s_current;
    if (!waits.m_painting && GetPerformanceSeconds() - waits.m_lastPaint >= PaintSeconds)
        waits.Paint();
    return !waits.m_cancelled;
}

void PaintedWaits::Paint()
{
    constexpr double SecondsWithoutWindow = 1;
    m_painting = true;
    const OnlyPainting onlyPainting;
    if (!m_task.isEmpty() && !m_window && !WorkForOthers::IsOn() &&
        GetPerformanceSeconds() - m_start > SecondsWithoutWindow) {
        m_window = Connected<Prompts>().OpenBusyWindow(m_task, BusyFlag::Modal);
        if (m_window && JoinedDisplay::s_percent > 0)
            m_window->SetPercent(JoinedDisplay::s_percent);
        if (m_window && !JoinedDisplay::s_status.isEmpty())
            m_window->SetText(JoinedDisplay::s_status);
    }
    Connected<Prompts>().PaintWindows(m_window != nullptr);
    m_cancelled = m_cancelled || (m_window && m_window->IsCancelled());
    m_lastPaint = GetPerformanceSeconds();
    m_painting = false;
}

PaintedWaits::Interruption::Interruption() : m_interrupted(std::exchange(s_current, nullptr))
{
    platform::SetWaitTurn(nullptr);
}

PaintedWaits::Interruption::~Interruption()
{
    s_current = m_interrupted;
    if (m_interrupted)
        platform::SetWaitTurn(&PaintedWaits::TakeTurn);
}
