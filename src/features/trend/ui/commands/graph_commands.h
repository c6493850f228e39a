#pragma once

// The commands of a trend window. GUI thread.

#include "toolkit/menus/command_set.h"

#include <array>

class GraphView;

struct GraphCmd {
    enum : CommandId {
        Zoom = 33019,
        Unzoom = 33020,
        XZoom = 33021,
        XUnzoom = 33022,
        Reset = 33024,
        PreviousZoom = 33577,
        NextZoom = 33578,
        XAutoScale = 33118,
        ManualXZoom = 33136,

        AbsoluteTime = 33213,
        RelativeTime = 33127,
        RelativeHours = 33222,
        XY = 33214,
        DefineXChannel = 33215,
        DescribeChannel = 33382,
        DescribeTag = 33135,
        DescribeComment = 33134,
        DescribeDevice = 33381,
        OneScreen = 33225, ///< the other counts follow
        Grid = 33013,
        ConnectPoints = 33023,
        TripLines = 33345,
        AlarmLimits = 33570,
        DAFLimits = 33194,
        FastDisplay = 33076,
        GroupManager = 33041,
        Headlines = 33584,
        Properties = 33230,

        Cursor1 = 33043,
        Cursor2 = 33048,
        CenterCursor1 = 33502,
        CenterCursor2 = 33503,
        CursorOperations = 33055,
        ChannelEvents = 33130,

        FirstAutoFile = 33417,
        PreviousAutoFile = 33418,
        NextAutoFile = 33419,
        LastAutoFile = 33420,
        UpdateData = 33358,
        ShowHistory = 33466,
        CompareSettings = 33183,
        DAFConfiguration = 33191,
        NumericWindow = 33563,

        LockWindow = 33126,
        Stop = 33028,
        InstantRedraw = 33439,
        RestoreToolBar = 33107,

        Print = 33012,
        ExportClipboard = 33102,
        ExportMetafile = 33103,
        ExportBitmap = 33320,
        ExportJpeg = 33519,
    };

    /// For each cursor, in the order of `CursorMove`.
    static constexpr std::array<std::array<CommandId, 4>, 2> CursorMoves = {
        {{33044, 33045, 33046, 33047}, {33051, 33052, 33053, 33054}}};
    /// For 1 to 10 axes.
    static constexpr std::array<CommandId, 10> AxisCounts = {33014, 33015, 33016, 33017, 33018,
                                                             33508, 33509, 33510, 33511, 33512};
};

struct MarkerDensity {
    CommandId id;
    const char* caption;
    int spacing;
};

inline constexpr MarkerDensity MarkerDensities[] = {
    {33447, "None", 0},    {33184, "Highest", 3}, {33185, "Very high", 6}, {33031, "High", 10},
    {33032, "Medium", 15}, {33033, "Low", 20},    {33186, "Very low", 30}, {33187, "Lowest", 60}};

std::vector<MenuItem> GraphOptionsMenu(bool online);

void AddZoomCommands(GraphView& view);
void AddDisplayCommands(GraphView& view);
void AddCursorCommands(GraphView& view);
void AddDataCommands(GraphView& view);
void AddOutputCommands(GraphView& view);

// What the mouse and other commands start too. They may show dialogs: call them inside `GraphView::RunBusy`.
void ResetZoomAsking(GraphView& view);
void ManualXZoom(GraphView& view);
void EditDAFZones(GraphView& view, int zone);
/// With a channel number, its event at that time is preselected.
void EditChannelEvents(GraphView& view, int channelNumber = 0, double time = 0);
void EditChannelDisplay(GraphView& view, int screen, int channelNumber);
