#pragma once

#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"

#include <QIcon>

#include <memory>

class XListView;

// What windows with commands of their own share. GUI thread only.

inline constexpr CommandId ExportListCommand = 33254;
inline constexpr CommandId PrintListCommand = 33255;

/// Gives a command that is in no main menu its caption and picture, unless it has them.
void DefineViewCommand(CommandId id, const QString& caption, const QIcon& icon, const QString& statusTip = {});

/// Export and Print, enabled while the list has rows.
void HandleListOutput(XListView& view);

/// Puts the view into the frame, below a toolbar with these of its commands.
std::unique_ptr<MDIFrame> FrameWithToolBar(std::unique_ptr<MDIFrame> frame, const QString& title,
                                           std::unique_ptr<XView> view, const std::vector<MenuItem>& buttons);

/// The program-wide window of that class; null when there is none, or it is closing.
template <class View>
View* FindOpenView()
{
    for (XView* view : FindViews(nullptr)) {
        if (auto* match = dynamic_cast<View*>(view); match && match->ParentFrame() && !match->ParentFrame()->isHidden())
            return match;
    }
    return nullptr;
}
