#pragma once

#include "common/flags.h"

#include <QBasicTimer>
#include <QStatusBar>

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

class QProgressBar;

enum class PaneFlag : std::uint32_t {
    XPANE_CENTER = 0x1,
    XPANE_RIGHT = 0x2,
    XPANE_VCENTER = 0x4,
    XPANE_BOTTOM = 0x8,

    // The kinds; with none of them a pane shows only its background.
    XPANE_TEXT = 0x00100000,
    XPANE_TEXT2 = 0x00200000,
    XPANE_BITMAP = 0x00400000,
    XPANE_PROGRESS = 0x00800000,
    XPANE_KIND_MASK = 0x00F00000,

    XPANE_SCROLL_X = 0x01000000,
    XPANE_SCROLL_Y = 0x02000000,
    XPANE_ANIMATION_MASK = 0x0F000000,
    XPANE_TILE = 0x10000000,
    XPANE_STRETCH = 0x20000000, ///< A bitmap that is neither tiled nor scrolled fills the pane.
};
using enum PaneFlag;

enum class PaneStyle : std::uint32_t {
    PopOut = 0x200,
    Disabled = 0x04000000,
    Stretch = 0x08000000
};

/// What a pane of the status bar shows.
struct XPaneInfo {
    static constexpr QColor MenuColor{240, 240, 240};
    static constexpr QColor DisabledTextColor{120, 120, 120};

    struct Look {
        QColor textColor;
        QColor bkColor = MenuColor;
        QString string{}; ///< The text, or the resource path of the bitmap.
    };

    Look enabled{Qt::black};
    Look disabled{DisabledTextColor};
    std::optional<QFont> font; ///< Empty: the bar's.
    Flags<PaneFlag> flags = XPANE_TEXT;
    QPoint scrollOffset;
};

/// The main window's status bar. Pane 0 shows the status tips and messages. A pane index out of range throws
/// std::out_of_range. GUI thread only.
class XStatusBar : public QStatusBar {
public:
    struct Indicator {
        int id = 0;
        QString text; ///< Sets the width, and shows while the pane has no text of its own.
    };

    explicit XStatusBar(QWidget* parent = nullptr);

    /// Makes one default pane for each indicator; the first one stretches.
    void SetIndicators(const std::vector<Indicator>& indicators);

    /// Call update() after changing it. SetPaneType() changes the kind.
    XPaneInfo& GetPane(int index) { return At(index).info; }
    void SetPaneType(int index, Flags<PaneFlag> flags);
    void SetPaneBkColor(int index, const QColor& enabled, const QColor& disabled = XPaneInfo::MenuColor);
    void SetPaneTextColor(int index, const QColor& enabled, const QColor& disabled = XPaneInfo::DisabledTextColor);
    void SetPaneTexts(int index, const QString& enabled, const QString& disabled);

    /// Null unless the pane is a progress pane.
    QProgressBar* GetPaneControl(int index) const { return At(index).control; }
    /// Returns the previous position; -1 without a control.
    int SetPaneProgressPos(int index, int position);
    void SetPaneProgressRange(int index, int lower, int upper);

    /// A copy that is stored already is kept.
    void SavePane(int index);
    /// The pane loses its progress control.
    void RestorePane(int index);

    int GetPaneID(int index) const { return At(index).indicator.id; }
    Flags<PaneStyle> QueryPaneStyle(int index) const { return At(index).style; }
    int GetPaneWidth(int index) const { return At(index).width; }
    /// These two return the old value.
    Flags<PaneStyle> ChangePaneStyle(int index, Flags<PaneStyle> style);
    int ChangePaneWidth(int index, int width);
    void EnablePane(int index, bool enable);

    QRect GetItemRect(int index) const;
    /// The pane under the point, or -1.
    int HitTest(QPoint point) const;

    /// Gets every move, press, release and double click on the bar, with the pane under it.
    std::function<void(int pane, const QMouseEvent& event)> onMouse;

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    struct Pane {
        Indicator indicator;
        int width = 0;
        Flags<PaneStyle> style{};
        XPaneInfo info{};
        QProgressBar* control = nullptr;
    };

    Pane& At(int index) { return m_panes.at(static_cast<std::size_t>(index)); }
    const Pane& At(int index) const { return m_panes.at(static_cast<std::size_t>(index)); }
    int PaneCount() const { return static_cast<int>(m_panes.size()); }
    void PaintPane(QPainter& painter, int index);
    void PlaceProgressPanes();

    std::vector<Pane> m_panes;
    std::map<int, XPaneInfo> m_storedPanes;
    QBasicTimer m_animation;
};
