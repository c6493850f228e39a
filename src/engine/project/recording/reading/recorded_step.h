#pragma once

#include <functional>
#include <optional>

struct ProjectSettings;

/// The seconds between a scan near the one in question and the scan before that: 0 is the scan itself, 1 the next.
/// None where a measurement or a pause ends between them, or the time does not rise.
using ScanDistance = std::function<std::optional<double>(int offset)>;

/// The seconds that a recorded scan stands for. The files do not say at which rate they were recorded, so it is the
/// spacing of the scans around it. A gap or a jump of the clock is no spacing: one counts only when it repeats.
double FindRecordedStep(const ProjectSettings& settings, bool startsMeasurement, const ScanDistance& distance);
