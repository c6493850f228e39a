#pragma once

#include <QString>

class CProject;
class MDIFrame;

inline constexpr int IdTMResultList = 1034;

/// Lists the results of the project's last run of time measurements, which was that of this file. Null without a main
/// window. GUI thread only.
MDIFrame* OpenTMResultWindow(CProject& project, const QString& path);

/// Handles the commands that edit and run time measurements.
void RegisterTimeMeasurement();
