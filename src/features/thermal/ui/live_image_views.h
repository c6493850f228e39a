#pragma once

#include "features/thermal/ui/thermo_view.h"
#include "toolkit/frames/window_registry.h"

class QLabel;

/// The images of a camera while its project measures. Zones in alarm blink. GUI thread only.
class ProjectImageView : public ThermoView {
public:
    ProjectImageView(CProject& project, int device);

protected:
    FrameTitle StandardTitle() const override;
    bool StandsStill() const override { return m_paused; }
    void OpenProfiles() override;
    void OnUpdate(Flags<ProjectViewHint> hints) override;

private:
    CProject& m_project;
    int m_device;
    QTimer m_blinkTimer{this};
    bool m_paused = false;
};

/// The image of a camera at the moment of an alarm, which the window acknowledges. GUI thread only.
class AlarmImageView : public ThermoView {
public:
    static constexpr int IdAcknowledge = 198;

    AlarmImageView(CProject& project, int device);

    int Device() const { return m_device; }
    /// Takes the camera's present image for this alarm. Equal limits leave the colour scale to the image.
    void ShowAlarm(int alarmId, TimeValue time, float scaleMin, float scaleMax);

protected:
    FrameTitle StandardTitle() const override;
    bool StandsStill() const override { return true; }

private:
    void Acknowledge();

    CProject& m_project;
    const int m_device;
    QLabel* m_time; ///< of the image
    int m_alarmId = -1;
};

/// With a `ThermalRequest` as its parameters, or the settings of a window layout.
std::unique_ptr<MDIFrame> MakeProjectImageFrame(const WindowRequest& request);
/// With a `ThermalRequest` as its parameters.
std::unique_ptr<MDIFrame> MakeAlarmImageFrame(const WindowRequest& request);

/// Runs an alarm action: opens the window of the alarm that its parameter lines name, or shows it in an open one.
void OpenAlarmThermoWindow(CProject& project, const QString& parameters);
