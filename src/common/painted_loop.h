#pragma once

#include "common/system/gui_call.h"
#include "common/time/clock.h"

/// Keeps the windows painted during a long loop over what must not change meanwhile, so nothing else runs there (see
/// `OnlyPainting`). User-interface thread.
class PaintedLoop {
public:
    /// Before each step of the loop; cheap.
    void Next();

private:
    const OnlyPainting m_onlyPainting;
    double m_lastPaint = GetPerformanceSeconds();
};
