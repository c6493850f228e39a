#pragma once

#include "engine/project/windows/window_channels.h"
#include "features/value_windows/ui/live/live_view.h"
#include "features/value_windows/ui/solo/solo_channels.h"

class QComboBox;

/// The current value of one channel in large type or as a dial, or of several as tiles. GUI thread only.
class SoloView : public LiveView {
public:
    enum Command : CommandId {
        FirstSize = 33271, ///< and nine more
        Digital = 33327,
        Analog = 33328,
        Lock = 33440,
        Properties = 33579,
        NewWindow = 33580,
        EditHeadlines = 33588,
    };

    static constexpr int IdSelector = 1;

    /// Without options, or when their channel is gone, the first channel with the defaults.
    SoloView(CProject& project, const LiveWindowOptions<SoloViewSettings>* options);

    const SoloViewSettings& CurrentSettings() const { return m_settings; }
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings{CurrentSettings(), Headlines()}; }

protected:
    bool IsLocked() const override { return m_settings.locked; }
    void FollowChannels(const ChannelRenumbering& renumber) override { RenumberChannels(m_settings, renumber); }
    void OnChannelsChanged() override;
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    void DrawScan(QPainter& painter, const HistoryScans& scan) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    bool HasOneTile() const { return m_settings.grid.Count() == 1; }
    void AddCommands();
    std::vector<MenuItem> AddSizeCommands();
    void FillSelector();
    void FitTiles();
    QRect TileRect(int index) const;
    void EditProperties();
    void OpenAnother();

    SoloViewSettings m_settings;
    SoloChannels m_channels;
    QComboBox* m_selector;
    int m_tilesTop = 0; ///< below the selector and the info bar, as last drawn
};
