#pragma once

#include "engine/project/windows/graph_kinds.h"

#include <array>

class GraphView;
class GroupManager;
class QAbstractButton;
class QScrollBar;
class QWidget;
struct GraphState;

/// The child widgets of a trend view, which owns them: scroll bars, the buttons of the value axes and the group trees.
/// Each is made when it is first needed. GUI thread only.
class GraphControls {
public:
    static constexpr int IdGroupTree = 10;
    static constexpr int IdBlockBar = 98;
    static constexpr int IdTimeBar = 99;
    static constexpr int IdScreenBar = 100; ///< plus the screen
    // Plus `MaxValueAxes` for each screen, plus the slot.
    static constexpr int IdAxisSpin = 200;
    static constexpr int IdAxisButton = 300;

    explicit GraphControls(GraphView& view);

    /// After the layout and before the charts are configured, which needs the trees' selections.
    void PlaceScreenControls();
    /// After the charts are configured.
    void PlaceChartControls();
    void UpdateEnabled();
    /// A read that takes long switches the scroll bars off and hides the axis buttons.
    void SetLongRead(bool longRead);

    /// The wheel: every screen by one line.
    void ScrollScreens(bool up);
    /// Null while the screen has none.
    GroupManager* Tree(int screen) const { return m_screens.at(screen).tree; }

private:
    struct AxisControls {
        QWidget* spin = nullptr;
        QAbstractButton* button = nullptr;
    };
    struct ScreenControls {
        QScrollBar* bar = nullptr;
        GroupManager* tree = nullptr;
        std::array<AxisControls, MaxValueAxes> axes;
    };

    QScrollBar* MakeScrollBar(int id, Qt::Orientation orientation);
    void UpdateScreenScrollBar(int screen);
    void OnScreenScroll(int screen);
    void UpdateTimeScrollBar();
    void UpdateBlockScrollBar(int left, int top);
    void OnTimeScroll(int action);

    void PlaceAxisControls();
    AxisControls MakeAxisControls(int screen, int slot);
    void OnAxisButton(int screen, int slot);

    void PlaceGroupTree(int screen);
    void CreateGroupTree(int screen);
    void RefillGroupTree(int screen);
    void TakeGroupSelection(int screen);
    void OnGroupSelectionChanged(int screen);
    bool IsShown(int screen) const;

    GraphView& m_view;
    GraphState& m_state;
    std::array<ScreenControls, MaxGraphScreens> m_screens;
    QScrollBar* m_timeBar = nullptr;
    QScrollBar* m_blockBar = nullptr;
    bool m_longRead = false;
    bool m_refilling = false;
};
