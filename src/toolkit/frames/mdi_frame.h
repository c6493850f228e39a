#pragma once

#include "common/flags.h"

#include <QMdiSubWindow>
#include <QPointer>

#include <cstdint>
#include <memory>

class QVBoxLayout;
class XView;

/// What the user may not do to a frame.
enum class FrameLock : std::uint32_t {
    Move = 0x1,
    Resize = 0x2, ///< Also minimising, maximising and restoring.
    Close = 0x4,
};

/// The common MDI child frame: holds one view, snaps to a grid and can be locked. It deletes itself when it is closed.
/// GUI thread only.
class MDIFrame : public QMdiSubWindow {
public:
    static constexpr int GridStep = 5;

    explicit MDIFrame(QWidget* parent = nullptr);
    ~MDIFrame() override;

    /// Takes the frame's one view and runs its initial update. Set the frame's title first.
    void SetView(std::unique_ptr<XView> view);
    XView* View() const;
    /// Puts a toolbar or info bar above the view, below those added before, and takes it over.
    void AddBar(QWidget* bar);

    /// Moves and sizes the frame on the grid. Locks do not apply.
    void Place(const QRect& rect);

    /// Where the frame is, or was before it was minimised or maximised.
    QRect RestoredGeometry() const { return isMinimized() || isMaximized() ? m_restoredGeometry : geometry(); }

    void SetLocks(Flags<FrameLock> locks) { m_locks = locks; }
    /// Asked at every attempt of the user. Override it where the locks depend on rights.
    virtual Flags<FrameLock> Locks() const { return m_locks; }
    /// Closes the frame whatever its locks and CanClose() say, as when its project closes.
    void ForceClose();
    /// Closed, and waiting for the event loop to delete it.
    bool IsClosed() const { return m_closed; }

    /// Called by the area. Its view becomes the active one, and stays that while a dialog or another program is in
    /// front.
    void OnMDIActivate(bool activate);

    /// The grid rule for a new frame.
    static QRect SnapNewRect(const QRect& rect);
    /// The grid rule for a change. A frame dragged by its caption keeps its size.
    static QRect SnapChangedRect(const QRect& rect, bool draggedByCaption);

    bool snapToGrid = true;
    bool hasButtonsBelow = false; ///< at its lower edge, where the titles of minimised windows would cover them

protected:
    /// Asked by close() when the frame is not locked against it; may ask the user.
    virtual bool CanClose() { return true; }

    void closeEvent(QCloseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void ReviewUserChange(const QRect& before, bool snap);
    bool IsRefusedButton(const QPoint& point) const;

    QVBoxLayout* m_content;
    QPointer<XView> m_view;
    Flags<FrameLock> m_locks;
    QRect m_restoredGeometry;
    bool m_forceClose = false;
    bool m_active = false;
    bool m_closed = false;
};

/// The frame of the log and list windows.
class XMDIFrame : public MDIFrame {
public:
    using MDIFrame::MDIFrame;
};
