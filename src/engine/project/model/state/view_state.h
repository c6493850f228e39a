#pragma once

#include "common/time/time_value.h"
#include "engine/project/model/channels/channel_list.h"

#include <QStringList>

#include <atomic>
#include <vector>

class CProject;

/// A window as its project knows it. It calls `ForgetView` before it is destroyed.
class AttachedView {
public:
    virtual void RepaintNow() = 0;

protected:
    ~AttachedView() = default;
};

/// What a project keeps for its windows. GUI thread.
struct ViewState {
    std::vector<AttachedView*> trendViews;
    std::vector<AttachedView*> repaintQueue;
    std::atomic<bool> readingRecordedData{false}; ///< a trend is reading; the repaint queue waits
    bool blinkRequested = false;                  ///< the status window wants a refresh every second
    TimeValue lastStatusRefresh = 0;
    std::atomic<bool> screensChanged{false}; ///< the status window is to build the project's items anew
    QStringList webAnalyses;                 ///< the consumption analyses that are kept up to date for web pages
    /// Replaced by a new configuration; freed later, when the project is not in use.
    std::vector<ChannelList> retiredChannels;
};

/// These two enter a view once, however often they are called.
void AddTrendView(CProject& project, AttachedView& view);
void QueueRepaint(CProject& project, AttachedView& view);

/// Takes the view out of both lists.
void ForgetView(CProject& project, const AttachedView& view);

/// For the main tick: repaints the view that has waited longest, one for each call.
void RepaintNextView(CProject& project);
