#pragma once

#include <QString>

#include <optional>

class CProject;

/// The windows that open when a measurement has started.
struct StartWindows {
    bool layout = false; ///< the project's default window layout, in place of the other three
    bool text = false;
    bool trend = false;
    bool thermal = false;
};

/// The windows that `DAManager` opens, and its line in the status bar: `Connected<DAManagerWindows>()`. Unconnected,
/// there are none. GUI thread only.
class DAManagerWindows {
public:
    virtual ~DAManagerWindows() = default;

    /// Never called for a layout. The text and the trend window share the height when both are chosen.
    virtual void OpenStartWindows(CProject&, const StartWindows&) {}
    /// For a test or reference run: a text window in the middle of the main window, with this share of its width and
    /// height.
    virtual void OpenCentredTextWindow(CProject&, double /*share*/) {}
    /// The progress of a list or of a restart in the status bar; empty clears it.
    virtual void SetStatusText(const QString& /*text*/, unsigned /*colour*/) {}
};
