#pragma once

#include "engine/project/windows/window_channels.h"
#include "features/value_windows/ui/live/kept_picture.h"
#include "features/value_windows/ui/live/live_view.h"
#include "toolkit/paint/gauges/bar_gauge.h"

struct Channel;

/// The current values of a project as a grid of bars. GUI thread only.
class BarView : public LiveView {
public:
    enum Command : CommandId {
        ConfigureWindow = 33206,
        RestoreToolBar = 33207,
        ConfigureItem = 33209,
        CopyItemSettings = 33387,
        Lock = 33441,
        EditHeadlines = 33587,
    };

    /// Without options, the first channels in one line.
    BarView(CProject& project, const LiveWindowOptions<BarViewSettings>* options);

    const BarViewSettings& CurrentSettings() const { return m_settings; }
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings{CurrentSettings(), Headlines()}; }
    /// All but its place.
    BarGauge MakeGauge(const BarViewItemInfo& item, const Channel& channel, ScanChannelInfo info) const;

protected:
    bool IsLocked() const override { return m_settings.locked; }
    void FollowChannels(const ChannelRenumbering& renumber) override { RenumberChannels(m_settings, renumber); }
    void OnChannelsChanged() override;
    void OnDraw(QPainter& painter) override;
    void DrawScan(QPainter& painter, const HistoryScans& scan) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    void RebuildGrid();
    QRect CellRect(int index) const;
    void EditWindow();
    void TakeGroup(const std::vector<int>& positions, const BarViewItemInfo& pattern);
    void CopyItem();

    BarViewSettings m_settings;
    int m_gridTop = 0; ///< below the info bar, as last drawn
    KeptPicture<std::vector<BarGauge>> m_fixedParts;
};
