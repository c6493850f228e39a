#pragma once

#include "toolkit/dialogs/x_dialog.h"

struct GraphState;

/// The values are the ids of the buttons.
enum class CursorOperation {
    None = IdOk,
    Cancelled = IdCancel,
    AllCursorsOff = 2586,
    Cursor2Off = 2587,
    CopyData = 2594,
    Statistics = 2598,
    ExportData = 2601,
    ExportLimitExceedings = 2603,
    CenterCursor1 = 3024,
    CenterCursor2 = 3025,
    ChannelEvents = 3030,
    XZoom = 3227,
    DeleteData = 3495,
    SplitTimeZone = 3591,
    CursorWindow = 3688,
    Plugin = 4052,
};

/// Offers what can be done with a trend's cursors and the data between them. It only tells the choice.
class CODialog : public XDialog {
public:
    static constexpr int IdDrawLine = 4040;

    CODialog(const GraphState& state, bool hasCursorWindow);

    CursorOperation Ask() { return static_cast<CursorOperation>(DoModal()); }

    bool drawLine;

private:
    void AddOperation(Form form, CursorOperation operation, const QString& caption, bool enabled);
    void AddRangeOperations(const GraphState& state);
};
