#pragma once

#include "common/connector.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"

/// Paints the windows between two steps of what takes long without waiting, as with thousands of channels. Nothing else
/// runs meanwhile (see `OnlyPainting`). Does nothing on other threads and in the service.
inline void PaintBetweenSteps()
{
    if (!IsUserInterfaceThread() || IsServiceMode())
        return;
    const OnlyPainting onlyPainting;
    Connected<Prompts>().PaintWindows(false);
}
