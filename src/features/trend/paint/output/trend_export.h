#pragma once

// Pictures of a trend for files, the clipboard and the web server. GUI thread, unless said otherwise. Whoever offers an
// export checks the right to export and asks for the file.

#include "common/system/gui_call.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/images.h"

enum class GraphicExportKind {
    Clipboard = 0,
    Metafile = 1,
    Bitmap = 2,
    Jpeg = 3
};

/// The trend with its cursors, without controls.
QImage RenderTrendImage(GraphState& state, QSize size);

/// Bitmaps have the window's size; the clipboard and metafiles 1200 x 800. A metafile goes to the clipboard as well.
/// False when nothing was written: the user has cancelled it, or was told. The window redraws afterwards.
bool ExportGraphic(GraphState& state, GraphicExportKind kind, const QString& fileName, QSize windowSize);

/// What all pictures without a window are asked with.
struct TrendImageTarget {
    int width = 0;
    int height = 0;
    QString fileName;
    QByteArray* buffer = nullptr; ///< in place of the file
    ImageFormat format = ImageFormat::Png;
    std::array<std::vector<int>, MaxGraphScreens> channels; ///< for each screen, 0-based positions
    /// For a caller on another thread, which keeps the project in use. It then does the rest of the work itself.
    GuiThreadRunner onGuiThread = [](const std::function<void()>& work) { work(); };
};

struct TrendImageRequest : TrendImageTarget {
    TimeValue start = 0;
    TimeValue end = 0;
    bool xAutoScale = false;

    // Online only.
    bool grid = false;
    std::array<int, MaxGraphScreens> axisCounts{1, 1, 1, 1, 1};
    std::array<std::vector<int>, MaxGraphScreens> axisChannels; ///< numbers
    Flags<GraphDisplayFlag> displayFlags;                       ///< in addition
};

struct SaveProfileTrendRequest : TrendImageTarget {
    bool ownBarColors = true;
    bool bars = false;
    bool baseline = false;
    bool limits = false;
    std::optional<float> minimum; ///< of all channels; none for their display ranges
    std::optional<float> maximum;
    float reference = 0;
    int referenceChannel = 0; ///< number; 0 for none
};

// False when no picture was made. Any thread: see `onGuiThread`.
bool SaveTrend(CProject& project, const TrendImageRequest& request);
bool SaveOnlineTrend(CProject& project, const TrendImageRequest& request);
bool SaveProfileTrend(CProject& project, const SaveProfileTrendRequest& request);
