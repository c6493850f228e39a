#pragma once

#include "features/value_windows/ui/live/kept_picture.h"
#include "features/value_windows/ui/live/live_view.h"
#include "features/value_windows/ui/text/text_table.h"
#include "toolkit/controls/wheel_steps.h"
#include "toolkit/printing/paint/page_layout.h"

class GroupManager;
class QScrollBar;

/// The current values of a project as text. It is the window of a test or reference measurement, which ends with it.
/// GUI thread only.
class TextView : public LiveView {
public:
    enum Command : CommandId {
        ShowGroups = 33113,
        TagsOff = 33114,
        ShortTags = 33115,
        FullTags = 33116,
        Font = 33202,
        RestoreToolBar = 33205,
        Print = 33247,
        UseChannelColor = 33269,
        CommentsOff = 33436,
        ShortComments = 33437,
        FullComments = 33438,
        Lock = 33442,
        DeviceName = 33456,
        EditHeadlines = 33585,
    };

    static constexpr int IdGroupTree = 10;

    /// Without options, the defaults.
    TextView(CProject& project, const LiveWindowOptions<TextViewSettings>* options);

    TextViewSettings CurrentSettings() const;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings{CurrentSettings(), Headlines()}; }
    const TextTable& Table() const { return m_table; }
    /// The newest scan on paper; null when there is none.
    std::shared_ptr<PageContent> PrintedScan();
    bool MayClose() override;

protected:
    bool IsLocked() const override { return m_settings.locked; }
    FrameTitle StandardTitle() const override;
    void OnChannelsChanged() override;
    void DrawScan(QPainter& painter, const HistoryScans& scan) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void AddCommands();
    void HandleColumn(TextColumnMode& mode, bool& adapts, std::array<CommandId, 3> ids, std::function<bool()> hasTexts);
    void ChooseFont();
    void PrintWithDialog();
    void FillGroupTree(const TextViewSettings& choice);
    void RebuildChannelList();
    void PlaceControls();
    QRect TableArea() const;
    QString StatusLine() const;

    TextViewSettings m_settings;
    TextTable m_table{m_project, m_settings};
    KeptPicture<TextTableLabels> m_labels;
    // The user has asked for the column, so its mode follows the channels' texts.
    bool m_tagsAdapt = false;
    bool m_commentsAdapt = false;
    PageLayoutPtr m_printLayout;
    QScrollBar* m_scrollBar;
    WheelSteps m_wheel;
    GroupManager* m_tree = nullptr; ///< null while the project has no groups
};
