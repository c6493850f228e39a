#pragma once

#include "engine/project/model/state/view_state.h"
#include "features/trend/paint/interaction/graph_zoom.h"
#include "features/trend/paint/state/graph_state.h"
#include "features/trend/paint/trend_picture.h"
#include "features/trend/ui/window/graph_controls.h"
#include "features/trend/ui/window/graph_mouse.h"
#include "features/trend/ui/window/turn_timer.h"
#include "toolkit/frames/x_view.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QTimer>

class CGraphFrame;
class CursorView;
class PromptText;

/// The view of a trend window. Commands and the mouse change its state and ask for a redraw, which runs from a timer,
/// in slices, into the picture; a paint event only shows that picture and the cursors. GUI thread only.
///
/// A view without a frame sets `embedded` and what else it needs in its state, and calls `InitGraph` itself.
class GraphView : public XView, public AttachedView {
public:
    explicit GraphView(CProject& project, QWidget* parent = nullptr);
    ~GraphView() override;

    GraphState& State() { return m_state; }
    const GraphState& State() const { return m_state; }
    const QImage& Picture() const { return m_picture.Image(); }
    /// Null for an embedded view.
    CGraphFrame* Frame() const;
    GraphControls& Controls() { return m_controls; }
    GraphMouse& Mouse() { return m_mouse; }
    ZoomHistory& Zooms() { return m_zooms; }
    TimeRange GivenSection() const { return m_givenSection; }

    void OnInitialUpdate() override;
    void InitGraph();
    void OnActivateView(bool activate) override;
    std::optional<ViewSettings> LayoutSettings() const override;

    bool HasViewRight() const;
    bool IsBlocked() const { return locked || !HasViewRight(); }
    /// Neither blocked nor drawing curves.
    bool IsIdle() const { return !m_state.redrawBusy && !IsBlocked(); }

    /// Stops a running redraw, and begins a new one from the event loop.
    void RedrawScreens();
    void RedrawIf(bool changed);
    bool IsRedrawing() const { return m_needsFullRedraw || m_state.redrawBusy; }
    /// What the user means by Stop: the scans that are left stay out, and a live window goes on with new ones.
    void CutRedrawShort();
    void StopRedraw();
    void RepaintNow() override;
    void RedrawCursors();
    void RedrawAxisSlots(int screen);
    void UpdateTitle();
    /// The state shows another automatic file.
    void OnFileChanged();
    /// For an export or a printout, which borrows the state's layout. A long one shows a progress window with Cancel
    /// and keeps the other windows alive; call it through `RunBusy`. False once the user has cancelled.
    bool PaintElsewhere(const PromptText& task, const std::function<void()>& paint);
    /// Until the next redraw or cursor move.
    void ReleaseDataFiles();

    /// Null unless this is a print window.
    const GraphicPrintJobInfo* PrintRequest() const;
    /// A print window that shows neither its curves nor a dialog.
    bool PrintsUnseen() const;

    void OpenCursorWindow(const std::optional<QRect>& placement = {});
    CursorView* CursorWindow() const;

    /// Work that may show a dialog runs through this, so that the view outlasts it.
    void RunBusy(const std::function<void()>& work);
    void Handle(CommandId id, CommandHandler handler, CommandRule rule = {});
    /// The same for a handler that only changes the state; a redraw follows.
    void HandleDisplayChange(CommandId id, CommandHandler change, CommandRule rule);

    void CloseWindow();
    void OnWindowClosed();

    bool locked = false;
    /// Else a change of the project's data or settings switches the cursors off.
    bool keepCursors = false;

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void ApplyHints(Flags<ProjectViewHint> hints);
    void FollowChannels();
    void OnSettingsChanged();
    void OnNewValues();
    void OnHousekeeping();
    void BeginRedraw();
    void GoOnDrawing();
    void ContinueRedraw();
    void EndRedraw();
    void SetReading(bool reading);
    bool MayDraw() const;

    /// The state must not outlive its project, and a closed window waits for the event loop to delete it.
    const std::shared_ptr<CProject> m_project;
    GraphState m_state;
    TrendPicture m_picture;
    GraphControls m_controls;
    GraphMouse m_mouse;
    ZoomHistory m_zooms;
    TimeRange m_givenSection;
    std::vector<int> m_channelIds; ///< of the channels that the curves were made for
    QPointer<XView> m_cursorWindow;

    TurnTimer m_redrawTimer{[this] { RepaintNow(); }};
    TurnTimer m_sliceTimer{[this] { ContinueRedraw(); }};
    QTimer m_cursorTimer;
    QTimer m_housekeepingTimer;
    QElapsedTimer m_redrawAge;
    bool m_initialised = false;
    bool m_closed = false;
    bool m_needsFullRedraw = true;
    bool m_paintingElsewhere = false;
    std::optional<Flags<ProjectViewHint>> m_missedHints; ///< while painting elsewhere
    bool m_reading = false;                              ///< this view has set the project's `readingRecordedData`
    bool m_progressShown = false;
};
