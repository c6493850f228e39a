#pragma once

#include "common/geometry/color.h"
#include "toolkit/bars/x_status_bar.h"

#include <optional>

/// The main window's status bar with its seven panes. GUI thread only.
class StatusPanes : public XStatusBar {
public:
    enum Pane {
        Messages,
        Status,
        Progress,
        Alarm,
        Run,
        Messaging,
        Clock
    };

    explicit StatusPanes(QWidget* parent = nullptr);

    void OnMainTimer(bool fullSecond);
    void UpdateRunPane();

    void SetStatusText(const QString& text, Color background);
    void ClearStatusText();

    void ShowStatusProgress(int range);
    void SetStatusProgress(int position);
    void HideStatusProgress();

private:
    void SetText(Pane pane, const QString& text);
    void UpdateStatusPane();
    void UpdateAlarmPane();
    void UpdateMessagingPane();
    void UpdateClockMemoryPane();
    void UpdateDownloadText();

    QString m_statusText;
    QString m_downloadText;
    bool m_blink = false;
    int m_clockPhase = 0;
};

/// About the downloads from the devices' memories; empty while none is pending.
QString GetDownloadStatusText(double now);
QString GetMessagingStatusText();
