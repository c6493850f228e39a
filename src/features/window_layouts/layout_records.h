#pragma once

// A window layout and its windows. Plain values.

#include "engine/project/model/project_kinds.h"
#include "engine/project/windows/live_settings.h"
#include "engine/project/windows/num_view_settings.h"
#include "engine/project/windows/stat_view_settings.h"
#include "features/consumption/ra_view_settings.h"
#include "features/thermal/window_settings.h"

#include <QByteArray>
#include <QUuid>

#include <variant>

/// As the file stores it.
enum class FrameShowState : std::int32_t {
    Normal = 1,
    Minimized = 2,
    Maximized = 3
};

/// The edges of a frame as fractions of the MDI area.
struct RelativePlacement {
    float left = 0;
    float top = 0;
    float right = 1;
    float bottom = 1;
};

/// The settings of a kind of window that layouts cannot configure, kept as they were read.
struct KeptWindowLines {
    QByteArray text;
};

/// One window of a layout.
struct PWMBaseInfo {
    WindowKind kind = WindowKind::None;
    RelativePlacement placement = {};
    FrameShowState showState = FrameShowState::Normal;
    QString projectPath = {}; ///< empty for a program-wide window
    QUuid projectGuid = {};
    WindowHeadlines headlines = {};
    std::variant<KeptWindowLines, TextViewSettings, BarViewSettings, SoloViewSettings, NumViewSettings, GraphSettings,
                 StatViewSettings, RAViewSettings, ThermalWindowSettings, ThermalProfileSettings>
        settings = {};
};

/// What happens to the open windows before a layout is shown.
enum class LayoutClosing {
    AllWindows,
    ProjectWindows,
    Nothing
};

struct PWMLayoutInfo {
    QString name;
    LayoutClosing closing = LayoutClosing::AllWindows;
    bool foreign = false; ///< read from an additional folder, and never saved
    std::vector<PWMBaseInfo> windows = {};

    bool ContainsWindowType(WindowKind kind) const
    {
        return std::ranges::find(windows, kind, &PWMBaseInfo::kind) != windows.end();
    }
};
