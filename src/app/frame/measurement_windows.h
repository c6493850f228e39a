#pragma once

#include "engine/acquisition/manager/manager_windows.h"

class StatusPanes;

/// Places the windows of a measurement that starts, and shows the progress of unattended starts. GUI thread only.
class MeasurementWindows : public DAManagerWindows {
public:
    explicit MeasurementWindows(StatusPanes& statusBar) : m_statusBar(statusBar) {}

    void OpenStartWindows(CProject& project, const StartWindows& windows) override;
    void OpenCentredTextWindow(CProject& project, double share) override;
    void SetStatusText(const QString& text, unsigned colour) override;

private:
    StatusPanes& m_statusBar;
};
