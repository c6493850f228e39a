#pragma once

#include "toolkit/frames/mdi_frame.h"

#include <memory>

class ConfigView;
struct ConfigSession;

/// The configuration window: its toolbar and its view. Closing it ends the session. GUI thread.
class ConfigFrame : public XMDIFrame {
public:
    explicit ConfigFrame(const std::shared_ptr<ConfigSession>& session);

    ConfigView& Configuration() const;
    /// Closes without the question about unsaved changes.
    void CloseFrame();

    /// Gives the window's commands their captions and pictures.
    static void DefineCommands();

protected:
    bool CanClose() override;
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void AddToolBar();
    void TakeStartPlace();
    void FollowArea(QSize before);

    std::shared_ptr<ConfigSession> m_session;
    bool m_closedByProgram = false;
};
