#pragma once

#include "engine/devices/table/device_id.h"
#include "engine/project/windows/live_settings.h"
#include "features/thermal/paint/profile_chart.h"
#include "features/thermal/window_settings.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/printing/paint/page_layout.h"

/// Shows the temperatures along lines of thermal images. GUI thread only.
class TVProfileView : public XView {
public:
    enum Command : CommandId {
        Configure = 33462,
        Print = 33453,
    };

    TVProfileView(WindowKind kind, ProfileSettings settings, const std::shared_ptr<CProject>& project);

    const ProfileSettings& Settings() const { return m_chart.settings; }
    ThermalProfileSettings CurrentSettings() const;
    std::optional<ViewSettings> LayoutSettings() const override;
    bool IsClosed() const { return !ParentFrame() || ParentFrame()->IsClosed(); }
    bool HasViewRight() const;

    /// Takes the image of the window that it was opened from.
    void Feed(const ThermalFrame& frame, const ThermoViewSettings& image);
    /// Follows a line of that window that was moved.
    void MoveLine(int zoneIndex, const ThermoViewSettings& image);
    /// Takes the newest images of the cameras that its lines name.
    void RefreshFromDevices();

    void OnInitialUpdate() override;

    QUuid source; ///< the identity of the thermal window

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    void RunBusy(const std::function<void()>& work);
    void UpdateTitle();
    /// The device table and the zones may have changed since the lines were chosen.
    void FindCameras();
    void OnWindowConfiguration();
    void OnPrint();

    const std::shared_ptr<CProject> m_keepAlive;
    ProfileChart m_chart;
    std::vector<std::optional<DeviceId>> m_cameras; ///< of the lines
    PageLayoutPtr m_layout;
};

/// `WindowKind::ThermalProfile` for the cameras of a measuring project, else `ThermalWindowProfile`. Null when no
/// window was opened.
TVProfileView* OpenProfileWindow(const std::shared_ptr<CProject>& project, WindowKind kind, ProfileSettings settings,
                                 const std::optional<QRect>& placement = {});

/// Gives the lines of a layout their samples, of the cameras that it names or of the image. Lines of zones that are
/// gone are left out.
ProfileSettings RestoreProfile(const ThermalProfileSettings& settings, const ThermoViewSettings* image);

/// Whether a camera of the project has a line zone.
bool HasLineZones(const CProject& project);
/// Lets the user choose line zones of the project's cameras, and shows their profiles.
void OpenZoneProfiles(CProject& project, std::optional<int> device = {});

std::unique_ptr<MDIFrame> MakeProfileFrame(const WindowRequest& request);
