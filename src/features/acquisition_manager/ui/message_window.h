#pragma once

#include "engine/acquisition/messages/da_message.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/lists/x_list_view.h"

#include <optional>
#include <vector>

/// The list of the message log. GUI thread only.
class MsgView : public XListView {
public:
    enum Command : CommandId {
        MarkLines = 33253,
        DeleteAll = 33097,
        Filter = 33545,
    };

    MsgView();

    void OnInitialUpdate() override;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings(); }
    void Refresh();

protected:
    bool OnListColumnClick(int column) override;

private:
    void SortByTime();
    void OnMarkLines();
    void OnDeleteAll();
    void OnFilter();

    std::vector<DAMessage> m_messages; ///< as at the last refresh; a row's data is its index
    QString m_filter;
};

/// Null while the window is closed.
MsgView* FindMessageWindow();

/// Makes the one message window, or brings it up. Null when the user declines, and in the service.
MDIFrame* OpenMessageWindow(const std::optional<QRect>& placement = {});

/// The factory of `WindowKind::Messages`: the frame, not yet shown. Null as above, and when the window is open.
std::unique_ptr<MDIFrame> MakeMessageWindow();
