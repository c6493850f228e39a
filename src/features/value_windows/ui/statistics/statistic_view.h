#pragma once

#include "engine/devices/table/device_id.h"
#include "engine/project/windows/stat_view_settings.h"
#include "features/analysis/statistics/statistic_job.h"
#include "toolkit/controls/wheel_steps.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/printing/paint/page_layout.h"

class GroupManager;
class QScrollBar;
class StatisticTable;

/// Shows a computed statistic. Its options and its group tree only choose rows and columns. GUI thread only.
class StatisticView : public XView {
public:
    enum Command : CommandId {
        ShowGroups = 33050,
        Print = 33098,
        Export = 33129,
        EditOptions = 33321,
    };

    static constexpr int IdGroupTree = 10;

    /// `job` holds all five statistics. `dataFile` is the file that was read, for the title.
    StatisticView(CProject& project, MultiFramePrintJob job, QString dataFile, const StatViewSettings& settings);

    const MultiFramePrintJob& Job() const { return m_job; }
    StatViewSettings CurrentSettings() const;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings{CurrentSettings()}; }
    bool IsChannelShown(const Channel& channel) const;
    QString Title() const;

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void AddCommands();
    void ChooseOptions();
    void ExportStatistics();
    void PrintShownChannels();

    /// Where the values of a channel come from.
    struct ChannelSource {
        DeviceId device;
        QString inputName; ///< empty for a math channel
        QString formula;

        bool operator==(const ChannelSource&) const = default;
        friend std::size_t qHash(const ChannelSource& source, std::size_t seed)
        {
            return qHashMulti(seed, static_cast<int>(source.device.type), source.device.specifier, source.inputName,
                              source.formula);
        }
    };
    static std::vector<ChannelSource> ChannelSources(const CProject& project);

    /// After channels were inserted or removed.
    void FollowChannels();
    /// Gives each channel its own result again, and none to a changed one.
    void MatchResultsToChannels();

    bool IsTreeShown() const { return m_tree && m_groupManagerShown; }
    void FillGroupTree(const QString& path, const std::vector<int>& checked);
    std::vector<const Channel*> CollectShownChannels() const;
    StatisticTable Table() const;
    QRect TableArea() const;
    /// Places the controls, sets the scroll bars and repaints.
    void Arrange();

    /// A closed window waits for the event loop to delete it, and must not outlive its project meanwhile.
    const std::shared_ptr<CProject> m_project;
    MultiFramePrintJob m_job;
    std::vector<ChannelSource> m_resultSources; ///< what each result of the job was computed from
    std::vector<int> m_channelIds;
    const QString m_dataFile;
    PageLayoutPtr m_printLayout;
    bool m_filterActive = false;
    std::vector<int> m_filter; ///< channel numbers, ascending
    bool m_groupManagerShown;
    GroupManager* m_tree = nullptr; ///< null while the project has no groups
    QScrollBar* m_rowBar;
    WheelSteps m_wheel;
    QScrollBar* m_columnBar;
};
