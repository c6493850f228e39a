#pragma once

#include "engine/thermal/thermo_view_settings.h"

/// How a 2-D field device shows its images, from its settings text. For those of a data file, also a source that
/// computes them again from the recorded values of the inputs.
void ReadFieldSettings(const QByteArray& lines, ThermoViewSettings& target);
