#pragma once

#include "features/thermal/ui/thermo_view.h"
#include "toolkit/frames/window_registry.h"

class QComboBox;
class QScrollBar;
class XButton;

/// Recorded images of a camera, one at a time or played. GUI thread only.
class ReplayView : public ThermoView {
public:
    static constexpr int IdSlider = 101;
    static constexpr int IdFirst = 102;
    static constexpr int IdPlay = 103;
    static constexpr int IdInterval = 104;
    static constexpr int IdLoop = 105;
    static constexpr int IdStop = 106;
    static constexpr int IdLast = 107;

    ReplayView(CProject& project, ThermoViewSettings images);

    void ShowImage(std::int64_t number);
    std::int64_t ShownImage() const { return m_number; }
    bool IsPlaying() const { return m_timer.isActive(); }
    int Interval() const { return m_interval; }

    void OnInitialUpdate() override;
    void Shutdown() override;

protected:
    FrameTitle StandardTitle() const override;
    bool StandsStill() const override { return !IsPlaying(); }
    void OnUpdate(Flags<ProjectViewHint> hints) override;

private:
    QWidget* MakeControls();
    void SetUpSlider();
    void StartReplay();
    void StopReplay();
    void Advance();
    void ToggleLoop();
    void SetReplayInterval(const QString& text);
    void GoToTime();
    void AskAveraging();

    QScrollBar* m_slider = nullptr;
    XButton* m_play = nullptr;
    XButton* m_stop = nullptr;
    XButton* m_loopButton = nullptr;
    QLabel* m_label = nullptr;
    QTimer m_timer{this};
    std::int64_t m_number = 0;
    int m_interval = 400; ///< milliseconds
    bool m_loop = true;
    TimeValue m_targetTime = 0;
};

/// The last image that is not later than the time; of those that came after the clock was set back, too. Without one,
/// the first.
std::int64_t FindImageAt(const ThermoViewSettings& images, TimeValue time);

/// With a `RecordedImagesRequest` as its parameters, or the settings of a window layout.
std::unique_ptr<MDIFrame> MakeReplayFrame(const WindowRequest& request);
