#pragma once

// Program-wide state that all dialogs follow. User-interface thread only.

enum class AutoLogout {
    Off = 0,
    Armed = 1,
    Expired = 2
};

/// Kept by the application. A dialog opened while it is not Off cancels itself within a second of Expired.
AutoLogout& AutoLogoutState();

/// The number of the text that names the manual topic of the help command; 0 for none.
int& CurrentHelpTopic();

/// Opens the manual; connected by the application. Without it the dialogs' Help buttons are disabled.
class HelpViewer {
public:
    virtual ~HelpViewer() = default;
    virtual void ShowTopic(int /*topicTextId*/) {}
};
