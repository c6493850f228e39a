#pragma once

#include "common/text.h"
#include "engine/project/model/channels/channel_value.h"
#include "engine/project/model/channels/formula_references.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/windows/live_settings.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/frames/x_view.h"

struct FrameTitle;

/// What the text, bar and solo views share: they paint a project's newest scan below an info bar, can be locked, and
/// have an options menu. GUI thread only.
class LiveView : public XView {
public:
    const WindowHeadlines& Headlines() const { return m_headlines; }
    virtual bool HasViewRight() const;
    /// Locked, or the user may not work with online windows.
    bool IsBlocked() const { return IsLocked() || !HasViewRight(); }
    /// Asked when the user closes the frame.
    virtual bool MayClose();

    void OnInitialUpdate() override;

protected:
    LiveView(WindowKind kind, CProject& project, WindowHeadlines headlines, Text title, Text helpTopic);

    virtual bool IsLocked() const = 0;
    virtual FrameTitle StandardTitle() const;
    /// Before the next: channels were inserted or removed.
    virtual void FollowChannels(const ChannelRenumbering& /*renumber*/) {}
    /// The channels or their settings have changed.
    virtual void OnChannelsChanged() {}
    /// With a scan that has a value for every channel. A view that shows something else replaces `OnDraw`.
    virtual void DrawScan(QPainter& /*painter*/, const HistoryScans& /*scan*/) {}

    /// Work that may show a dialog runs through this, so that the view outlasts it. A repaint follows.
    void RunBusy(const std::function<void()>& work);
    /// A command that is disabled while the window is blocked, and may have a check mark and a condition of its own.
    void Handle(CommandId id, CommandHandler handler, std::function<bool()> checked = {},
                std::function<bool()> possible = {});
    void HandleLock(CommandId id, CommandHandler toggle);
    void HandleHeadlines(CommandId id);
    void HandleRestoreToolBar(CommandId id);

    /// Draws the info bar, if there is one, at the top of the area, and gives what is left.
    QRect DrawInfoBar(QPainter& painter, const QRect& area) const;
    void FillBackground(QPainter& painter, const QColor& top) const;
    /// None before the first scan, and while the history is yet to follow a change of the channels.
    std::optional<HistoryScans> NewestScan() const;

    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

    CProject& m_project;

private:
    void UpdateTitle();
    void EditHeadlines();

    /// A closed window waits for the event loop to delete it, and must not outlive its project meanwhile.
    const std::shared_ptr<CProject> m_keepAlive;
    WindowHeadlines m_headlines;
    Text m_title;
    std::vector<int> m_channelIds;
};

/// The frame of a live view, which decides on its locks and its closing.
class LiveFrame : public MDIFrame {
public:
    LiveFrame(std::unique_ptr<LiveView> view, const QIcon& icon);

    Flags<FrameLock> Locks() const override;

protected:
    bool CanClose() override { return m_live.MayClose(); }
    void closeEvent(QCloseEvent* event) override;

private:
    LiveView& m_live;
};

/// Enters the base, text, bar and solo windows into the window registry.
void RegisterLiveWindows();
