#pragma once

#include "toolkit/dialogs/x_dialog.h"

class QProgressBar;

// The windows behind BusyWindow and MessageWindow (common/busy.h), which is what operations use.

/// A progress bar, a status line and Cancel, which only records the wish.
class XBusyDialog : public XDialog, public ProgressDisplay {
public:
    static constexpr int IdProgress = 2513;
    static constexpr int IdStatus = 3193;

    XBusyDialog(const QString& caption, Flags<BusyFlag> flags);

    void SetPercent(int percent) override;
    void SetText(const QString& status) override;
    bool IsCancelled() override { return m_cancelled; }

    /// Called when the user cancels.
    std::function<void()> onCancel;

protected:
    void OnCancel() override;

private:
    QProgressBar* m_progress;
    XStatic* m_status;
    bool m_cancelled = false;
};

/// One text with an animation or a picture. The user cannot close it.
class XMessageDialog : public XDialog, public ProgressDisplay {
public:
    static constexpr int IdText = 2649;

    explicit XMessageDialog(const MessageWindowPrompt& prompt);

    void SetText(const QString& text) override;

protected:
    void OnCancel() override {}

private:
    XStatic* m_text;
};
