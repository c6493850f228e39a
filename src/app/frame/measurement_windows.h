#pragma once

#include "engine/acquisition/manager/manager_windows.h"

class StatusPanes;

/// Places the windows of a measurement that starts, and shows the progress of unattended starts. GUI thread only.
class MeasurementWindows : public DAManagerWindows {
public:
    explicit MeasurementWindows(StatusPanes& statusBar) : m_statusBar(statusBar) {}

    bool IsStatusBarMode(const CProject& project) override;
    std::optional<StartWindows> AskStartWindows(CProject& project) override;
    void OpenStartWindows(CProject& project, const StartWindows& windows) override;
    void ActivateManagerWindow() override;
    bool SelectTestActions(CProject& project) override;
    void OpenCentredTextWindow(CProject& project, double share) override;
    void EvaluateReferenceMeasurement(CProject& project) override;
    void SetStatusText(const QString& text, unsigned colour) override;
    void SetServiceStatusText(const QString& text) override;
    void SyncDeviceStatusFromService() override;

private:
    StatusPanes& m_statusBar;
};
