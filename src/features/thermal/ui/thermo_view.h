#pragma once

#include "engine/project/windows/live_settings.h"
#include "features/thermal/ui/image_canvas.h"
#include "features/thermal/window_settings.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QElapsedTimer>
#include <QScrollArea>
#include <QTimer>

class TVProfileView;
struct FrameTitle;

/// What all windows with a thermal image share: the image with its zoom, scale and headlines, printing, and the
/// profiles along the image's line zones. GUI thread only.
class ThermoView : public XView {
public:
    enum Command : CommandId {
        Zoom = 33393,
        Unzoom = 33020,
        FitToScreen = 33433,
        PauseImage = 33399,
        ShowProfiles = 33452,
        Configure = 33427,
        EditHeadlines = 33589,
        LockWindow = 33426,
        SetAverage = 33429,
        GotoTime = 33591,
        Print = 33394,
        AddRectangle = 33397,
        AddLine = 33451,
        DeleteZone = 33396,
        DuplicateZone = 33465,
        ShowZones = 33403,
        UseScaledValues = 33432,
        FocusNearer = 33475,
        FocusFarther = 33476,
        AutoFocus = 33477,
    };

    const QUuid& Identity() const { return m_identity; }
    ThermoViewSettings& Record() { return m_canvas->renderer.record; }
    const ThermoViewSettings& Record() const { return m_canvas->renderer.record; }
    const ThermalFrame& ShownFrame() const { return m_canvas->renderer.frame; }
    const WindowHeadlines& Headlines() const { return m_headlines; }

    ThermalWindowSettings CurrentSettings() const;
    std::optional<ViewSettings> LayoutSettings() const override;
    /// Of a window layout.
    void Restore(const ThermalWindowSettings& settings, const WindowHeadlines& headlines);

    bool HasViewRight() const;
    bool IsLocked() const { return m_locked || !HasViewRight(); }
    /// Follows the lines of that profile from now on, and closes it with this window.
    void Link(TVProfileView& profile);

    void OnInitialUpdate() override;
    /// The frame has closed.
    virtual void Shutdown();

protected:
    ThermoView(WindowKind kind, ThermoViewSettings settings, const std::shared_ptr<CProject>& project);

    virtual FrameTitle StandardTitle() const = 0;
    /// The image stands still, so that the mouse can ask for temperatures.
    virtual bool StandsStill() const = 0;
    virtual void OpenProfiles();

    /// Work that may show a dialog runs through this, so that the view outlasts it.
    void RunBusy(const std::function<void()>& work);
    /// Disabled while the window is locked.
    void Handle(CommandId id, std::function<void()> handler, std::function<CommandState()> rule = {});
    /// A control below the image, or a splitter that has taken the image.
    void SetContent(QWidget* content);
    QWidget* ImageArea() const { return m_area; }
    ImageCanvas& Canvas() { return *m_canvas; }
    bool HasProfiles() const;
    void MoveProfileLine(int zone);
    void UpdateTitle();
    /// After a change of the record.
    void ApplySettings();
    void ReadOverlayTexts();

    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    void AddCommands();
    void UpdateExtent();
    void EditDisplaySettings();
    void EditTitleAndBar();
    void OnPrint();
    void FeedProfiles();

    /// A closed window waits for the event loop to delete it, and must not outlive its project meanwhile.
    const std::shared_ptr<CProject> m_keepAlive;
    QUuid m_identity = QUuid::createUuid();
    WindowHeadlines m_headlines;
    std::vector<int> m_channelIds; ///< of the channels that the headlines name by number
    ImageCanvas* m_canvas;
    QScrollArea* m_area;
    QTimer m_tipTimer{this};
    QElapsedTimer m_overlayAge;
    std::vector<QPointer<TVProfileView>> m_profiles;
    PageLayoutPtr m_layout;
    bool m_locked = false;
};

/// The frame of a thermal image, in a size that suits it.
class ThermoFrame : public MDIFrame {
public:
    /// With the height that the window's controls and axes need, and a toolbar of its own or none.
    ThermoFrame(std::unique_ptr<ThermoView> view, int controlsHeight, int leastWidth, QWidget* toolBar = nullptr);

    Flags<FrameLock> Locks() const override;

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    ThermoView& m_thermo;
};

/// Defines the commands of thermal windows, and the toolbars that the main window shows with them.
void DefineThermalCommands();
