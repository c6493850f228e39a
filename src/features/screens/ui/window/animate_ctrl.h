#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <QTimer>

#include <memory>

class VideoClip;

/// Plays an AVI clip in a loop, without sound. GUI thread only.
class CAnimateCtrl : public QWidget {
public:
    explicit CAnimateCtrl(QWidget* parent = nullptr);
    ~CAnimateCtrl() override;

    /// See `VideoClip::Open`. The control takes the clip's size.
    bool Open(const QString& file, const QByteArray& content = {}, bool transparent = false);
    /// Stopping goes back to the first picture.
    void Play(bool play);
    bool IsPlaying() const { return m_timer.isActive(); }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    std::unique_ptr<VideoClip> m_clip;
    QTimer m_timer;
};

/// Shows a clip; it stays empty when that cannot be opened.
class CAnimateDlg : public XDialog {
public:
    static constexpr int IdClip = 2651;

    explicit CAnimateDlg(const QString& file = QStringLiteral("c:\\test.avi"), QWidget* parent = nullptr);
};
