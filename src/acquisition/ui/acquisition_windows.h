#pragma once

#include "acquisition/manager/manager_windows.h"
#include "acquisition/messages/message_log.h"

/// The dialogs and windows of a start. The application adds what needs the main window.
class StartWindowOpener : public DAManagerWindows {
public:
    std::optional<StartWindows> AskStartWindows(CProject& project) override;
    void OpenStartWindows(CProject& project, const StartWindows& windows) override;
    void ActivateManagerWindow() override;
    bool SelectTestActions(CProject& project) override;
    void OpenCentredTextWindow(CProject& project, double share) override;
};

class MessageWindowLink : public MessageLogWindow {
public:
    bool Refresh() override;
    bool Show() override;
};
