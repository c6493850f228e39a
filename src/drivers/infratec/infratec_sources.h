#pragma once

#include "drivers/kit/thermal/camera_session.h"

#include <QSize>
#include <QStringList>

// The cameras that the maker's library knows. One thread calls it for all of them. Except for the frame source, these
// functions wait for it, but not for ever.

/// Empty without a camera, and at once without the library.
QStringList InfraTecGetSources();
/// False after so many attempts.
bool InfraTecInitSource(int source, int attempts);
void InfraTecCloseSource(int source);
std::optional<QSize> InfraTecQueryImageSize(int source);
std::unique_ptr<FrameSource> MakeInfraTecFrames(int source, std::size_t frameSize);
/// At the end of the program. The library wants some seconds between the last close and its end.
void InfraTecShutdown();
