#pragma once

#include "drivers/dv2d/field_frames.h"

/// What the cameras' images make when they stand side by side, from the left in the order of the inputs. False when
/// none can be had, or when their pixels are encoded differently.
bool JoinImageFormats(DV2DSettings& settings);

/// The newest images of cameras that are being measured, side by side.
std::unique_ptr<FrameSource> MeasureCameras(int device, const DV2DSettings& settings);
/// The images of the cameras for a window, which opens them for itself, and joins their formats. Null when one of them
/// does not answer. GUI thread.
std::unique_ptr<FrameSource> ShowCameras(DV2DSettings& settings);
