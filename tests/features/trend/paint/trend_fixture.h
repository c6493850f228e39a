#pragma once

#include "engine/project/recording/recording_fixture.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/trend_picture.h"
#include "toolkit/paint/qt_geometry.h"

#include <functional>

/// A project of three channels, red, green and blue with the range 0 to 100, and a trend of it.
class TrendFixture : public RecordingFixture {
protected:
    using Values = std::function<float(int scan, int position)>;
    static constexpr QSize Size{900, 600};
    static constexpr std::chrono::milliseconds Slice{20};

    TrendFixture()
    {
        ChannelAt(0).settings.color = Rgb(255, 0, 0);
        ChannelAt(1).settings.color = Rgb(0, 255, 0);
        ChannelAt(2).settings.color = Rgb(80, 80, 255);
    }

    /// 20, 40 and 60.
    static float Level(int, int position) { return 20.0f * (position + 1); }

    Channel& ChannelAt(int position) { return project->channels[position]; }
    Color ColorOf(int position) { return ChannelAt(position).prepared.displayColor; }

    void RecordValues(int first, int count, const Values& value = Level, int firstFlags = 0)
    {
        std::vector<ScanChannelInfo> values(project->layout.storedChannelCount);
        for (int scan = first; scan < first + count; ++scan) {
            for (int position = 0; position < std::ssize(values); ++position)
                values[position] = {0, value(scan, position)};
            Scan(Start + scan, values, scan == first ? firstFlags : 0);
        }
        Flush();
    }

    /// Into the scan history.
    void Measure(int first, int count, const Values& value = Level, Flags<BlockFlag> firstFlags = {},
                 int alarmLevel = -1)
    {
        std::vector<std::uint8_t> row(project->channels.Count() * ValueSlotSize);
        for (int scan = first; scan < first + count; ++scan) {
            for (int position = 0; position < project->channels.Count(); ++position) {
                ScanChannelInfo info{0, value(scan, position)};
                info.SetAlarmLevel(position == 0 ? alarmLevel : -1);
                StoreValueSlot(&row[position * ValueSlotSize], info);
            }
            StoreScanInHistory(*project, Start + scan, scan == first ? firstFlags : Flags<BlockFlag>(), row);
            clock.Set(Start + scan);
        }
    }

    void Open(bool online = false)
    {
        state.online = online;
        InitGraphState(state);
    }

    void Redraw()
    {
        picture.Layout(Size, pixelRatio);
        picture.BeginRedraw();
        while (state.redrawBusy)
            picture.ContinueRedraw(Slice);
    }

    int Y(double value, int screen = 0) const
    {
        const Rect& plot = state.screens[screen].Plot();
        return plot.top + static_cast<int>(std::ceil(plot.Height() * (100 - value) / 100 - 1e-9));
    }

    int X(double scan) const { return TimeToPixel(state, Start + scan); }

    int Count(const Rect& area, Color color) const
    {
        int count = 0;
        for (int y = area.top; y < area.bottom; ++y) {
            for (int x = area.left; x < area.right; ++x)
                count += ToColor(picture.Image().pixelColor(QPoint(x, y) * pixelRatio)) == color;
        }
        return count;
    }

    /// Within a pixel.
    bool Shows(Color color, double scan, double value, int screen = 0) const
    {
        return Count(Rect{X(scan), Y(value, screen), X(scan) + 1, Y(value, screen) + 1}.Inflated(1, 1), color) > 0;
    }

    double pixelRatio = 1; ///< of the display
    GraphState state{*project};
    TrendPicture picture{state};
};
