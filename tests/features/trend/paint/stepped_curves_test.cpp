#include "trend_fixture.h"

namespace {

using std::chrono::milliseconds;

/// Curves that lie over each other, drawn at once and in steps.
class SteppedTrend : public TrendFixture {
protected:
    /// More than the painter gathers.
    static constexpr int Scans = 100'000;

    static float Noise(int scan, int position)
    {
        return 30.0f + 5 * position + scan * (7919 + 26 * position) % 3011 / 100.0f;
    }

    void SetStyle(int marker, int lineWidth, int lineType)
    {
        state.channelStyles.clear();
        std::vector<TrendChannelDisplayInfo> styles;
        for (Channel& channel : project->channels) {
            channel.settings.marker = marker;
            channel.settings.lineWidth = lineWidth;
            styles.push_back(ChannelStyle(state, channel));
            styles.back().lineType = lineType;
        }
        state.channelStyles = styles;
    }

    QImage Draw(const std::vector<milliseconds>& steps)
    {
        picture.Layout(Size);
        picture.BeginRedraw();
        for (std::size_t step = 0; state.redrawBusy; ++step)
            picture.ContinueRedraw(steps[step % steps.size()]);
        return picture.Image().copy();
    }

    void ExpectOnePicture(const char* name)
    {
        const QImage atOnce = Draw({std::chrono::hours(1)});
        for (const std::vector<milliseconds>& steps :
             {std::vector{milliseconds(0)}, {milliseconds(1)}, {milliseconds(0), milliseconds(5), milliseconds(2)}}) {
            const QImage stepped = Draw(steps);
            int different = 0;
            for (int y = 0; y < Size.height(); ++y) {
                for (int x = 0; x < Size.width(); ++x)
                    different += atOnce.pixel(x, y) != stepped.pixel(x, y);
            }
            EXPECT_EQ(different, 0) << name << ", " << steps.size() << " steps from " << steps[0].count() << " ms";
        }
    }
};

TEST_F(SteppedTrend, LooksLikeOneDrawnAtOnce)
{
    const std::vector<std::pair<const char*, std::function<void()>>> displays{
        {"plain", [] {}},
        {"symbols", [this] { SetStyle(3, 1, 0); }},
        {"texts", [this] { SetStyle(6, 1, 0); }},
        {"broad lines", [this] { SetStyle(0, 4, 0); }},
        {"broken lines", [this] { SetStyle(0, 1, 1); }},
        {"points", [this] { state.displayFlags.Clear(GraphDisplayFlag::ConnectPoints); }},
        {"XY points",
         [this] {
             SetDisplayType(state, DisplayType::XY);
             state.xAxisChannel = 1;
         }},
        {"XY", [this] { state.displayFlags.Set(GraphDisplayFlag::ConnectPoints); }},
        {"XY, broad lines", [this] { SetStyle(0, 3, 0); }},
        {"XY, symbols", [this] { SetStyle(3, 1, 0); }},
    };
    SetTestAlarm(ChannelAt(1), 0, ALARM_TYPE_H, "50").colour = Rgb(255, 255, 0);
    Prepare();
    RecordValues(0, Scans, Noise);
    Open();
    for (const auto& [name, set] : displays) {
        SetStyle(0, 1, 0);
        set();
        ExpectOnePicture(name);
    }
}

} // namespace
