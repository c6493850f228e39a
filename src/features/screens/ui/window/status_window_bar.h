#pragma once

#include "features/screens/paint/command.h"
#include "features/screens/status_window_events.h"
#include "toolkit/frames/base_control_bar.h"
#include "toolkit/printing/paint/page_layout.h"

#include <deque>
#include <functional>

class StatusView;

/// One tab of the project strip.
struct SWTabInfo {
    int handle = 0;
    int id = 0;
    std::weak_ptr<CProject> project;
};

/// The process window. It owns the command lists of projects and scripts, shows their current pages and lets the user
/// operate them. Pointers to lists and commands hold until the next one is added or removed. GUI thread only.
class StatusWindowBar : public BaseControlBar {
public:
    static constexpr int IdBar = 59427;
    static constexpr int NoHandle = -1;

    explicit StatusWindowBar(QMainWindow& mainFrame);
    ~StatusWindowBar() override;

    StatusView& ProcessView() const { return m_view; }

    // Visibility and size (status_window_bar.cpp)
    /// The bar shows while anybody has it open, unless the user has hidden it. The last to close it empties it.
    void Open();
    void Close();
    /// Whether it has been closed for all since that list was added.
    bool HasClosedSince(int handle) const { return handle < m_firstHandle; }
    /// The user's last setting has changed.
    void UpdateVisibility();
    /// In full-screen mode the bar gives way to another window, until `CheckReshow` finds none left.
    void HideForView();
    void CheckReshow();
    /// Side, size, tabs and background, from the settings.
    void FollowSettings();
    /// For scripts.
    void SetSize(int height, int maximumHeight, bool resizable);
    void SetBackgroundColor(Color color);

    // Drawing
    /// Fetches what no channel brings. True when that has changed a command that is shown.
    bool RefreshValues();
    void Redraw();
    /// Paints, without fetching anything.
    void Repaint();
    void Print();

    // Lists, pages and tabs (command_lists.cpp)
    SWCmdArrayInfo& AddCommandList(SWListKind kind);
    void RemoveCommandList(int handle);
    void Reset();
    SWCmdArrayInfo* FindCommandList(int handle);
    SWCommandInfo* FindCommand(int handle, int id);
    std::deque<SWCmdArrayInfo>& Lists() { return m_lists; }
    bool IsShown(const SWCmdArrayInfo& list) const;
    /// Null for none.
    const SWCmdArrayInfo* FirstShownProjectList() const;
    void SetListState(SWCmdArrayInfo& list, bool shown);
    void SetPages(SWCmdArrayInfo& list, std::vector<SWPageInfo> pages, bool includeHidden);
    void SelectPage(SWCmdArrayInfo& list, int page);
    /// Tabs are kept in the order of their captions. The new one is selected.
    void AddProjectTab(SWCmdArrayInfo& list, const QString& caption);
    void RemoveProjectTab(int handle);
    /// Brings both strips and all windows into line with the lists.
    void RefreshTabs();

    /// What the editor shows in place of all lists.
    struct EditedScreen {
        SWCmdArrayInfo list;
        std::function<void(int page)> onPageChosen;
        std::function<void(QPainter&)> drawSelection;
    };
    /// Null ends the editing. The screen must live until then.
    void SetEditedScreen(EditedScreen* screen);
    bool IsEditing() const { return m_edited != nullptr; }

    // Commands (status_commands.cpp)
    /// Gives the command its id and, if it has a window, a place on the page.
    SWCommandInfo& AddCommand(SWCmdArrayInfo& list, SWCommandInfo command, std::unique_ptr<QWidget> window = {});
    SWCommandInfo& AddBitmap(SWCmdArrayInfo& list, SWCommandInfo command);
    SWCommandInfo& AddBarGraph(SWCmdArrayInfo& list, SWCommandInfo command, float minimum, float maximum);
    SWCommandInfo& AddAnalogMeter(SWCmdArrayInfo& list, SWCommandInfo command, float minimum, float maximum);
    SWCommandInfo& AddButton(SWCmdArrayInfo& list, SWCommandInfo command);
    SWCommandInfo& AddTabControl(SWCmdArrayInfo& list, SWCommandInfo command);
    SWCommandInfo& AddSlider(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item);
    /// Null when the clip cannot be played.
    SWCommandInfo* AddVideo(SWCmdArrayInfo& list, SWCommandInfo command, const QString& file,
                            const QByteArray& content);
    /// `position` counts from 1. False for a command that is no tab control.
    bool AddTab(SWCommandInfo& command, const QString& caption, int position);
    bool PlayVideo(const SWCmdArrayInfo& list, SWCommandInfo& command, bool play);
    void UpdateCommandFromChannel(const SWCmdArrayInfo& list, SWCommandInfo& command, const CProject& project,
                                  const Channel& channel, std::optional<float> value);
    void RemoveItem(SWCmdArrayInfo& list, int id);

    // Operating (run_mode.cpp)
    /// By their access groups.
    void EnableOperableItems();
    /// Gives the targets of the list's sliders their values.
    void ApplyListSliders(const SWCmdArrayInfo& list);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void DrawLists(QPainter& painter, bool printing) const;
    void CoverClientArea();
    void ShowBesideOthers(bool shown);
    void ShowWindow(const SWCmdArrayInfo& list, const SWCommandInfo& command) const;
    void RefreshPageTabs();
    SWCmdArrayInfo* ListOfPageTabs();
    void SelectTab(int index);
    void ShowTab(int index);
    void ActivateProjectOfTab(int index) const;

    void OnButtonClicked(int handle, int id);
    void OnSliderMoved(int handle, int id);
    void OnPageTabChosen(int position);
    void OnClick(QPoint point);
    void RaiseEvent(int handle, int info) const;
    /// Null unless the user may operate it now.
    SWCommandInfo* FindOperableCommand(int handle, int id);

    StatusView& m_view;
    std::deque<SWCmdArrayInfo> m_lists; ///< in drawing order: those of projects, then those of scripts
    std::vector<SWTabInfo> m_tabs;
    EditedScreen* m_edited = nullptr;
    int m_nextHandle = 0;
    int m_firstHandle = 0; ///< since the bar was last closed
    int m_nextCommandId = 0;
    int m_nextTabId = 0;
    int m_openCount = 0;
    int m_shownWidth = 0; ///< when it was last hidden at the left or right
    bool m_hiddenForView = false;
    bool m_fullScreen = false;
    PageLayoutPtr m_printLayout;
};

/// Only while the main window exists.
StatusWindowBar& TheStatusWindowBar();
