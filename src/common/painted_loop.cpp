#include "common/painted_loop.h"

#include "common/connector.h"
#include "common/prompts.h"

void PaintedLoop::Next()
{
    constexpr double PaintSeconds = 0.03;
    if (GetPerformanceSeconds() - m_lastPaint < PaintSeconds)
        return;
    Connected<Prompts>().PaintWindows(false);
    m_lastPaint = GetPerformanceSeconds();
}
