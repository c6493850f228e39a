#pragma once

#include <functional>
#include <optional>

struct ProjectSettings;

/// The seconds between a scan near the one in question and the scan before that: 0 is the scan itself, 1 the next.
/// None where a pause ends between them, or the time does not rise. The first scan that data reduction saves counts
/// from the start of its measurement, and any other first scan has none.
using ScanDistance = std::function<std::optional<double>(int offset)>;

/// The seconds that a recorded scan stands for. The files do not say at which rate they were recorded, so it is the
/// spacing of the scans around it. A gap or a jump of the clock is no spacing: one counts only when it repeats.
double FindRecordedStep(const ProjectSettings& settings, const ScanDistance& distance);

/// Whether recorded scans stand for different times, as means and the scans that an alarm puts between them do.
/// Whatever adds them up or averages them must then weigh them.
bool HasUnequalSteps(const ProjectSettings& settings);
