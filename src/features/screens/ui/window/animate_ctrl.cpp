#include "features/screens/ui/window/animate_ctrl.h"

#include "features/screens/paint/video_clip.h"

#include <QPainter>

CAnimateCtrl::CAnimateCtrl(QWidget* parent) : QWidget(parent)
{
    setAttribute(Qt::WA_TransparentForMouseEvents);
    m_timer.callOnTimeout([this] {
        if (isVisible()) {
            m_clip->NextFrame();
            update();
        }
    });
}

CAnimateCtrl::~CAnimateCtrl() = default;

bool CAnimateCtrl::Open(const QString& file, const QByteArray& content, bool transparent)
{
    m_timer.stop();
    m_clip = VideoClip::Open(file, content, transparent);
    if (m_clip)
        setFixedSize(m_clip->Frame().size());
    return m_clip != nullptr;
}

void CAnimateCtrl::Play(bool play)
{
    if (!m_clip || play == IsPlaying())
        return;
    if (play)
        return m_timer.start(m_clip->FrameTime());
    m_timer.stop();
    m_clip->Rewind();
    update();
}

void CAnimateCtrl::paintEvent(QPaintEvent*)
{
    if (m_clip)
        QPainter(this).drawImage(0, 0, m_clip->Frame());
}

CAnimateDlg::CAnimateDlg(const QString& file, QWidget* parent) : XDialog("Animate", parent)
{
    CAnimateCtrl* clip = Body().Add(IdClip, new CAnimateCtrl);
    clip->Open(file);
    clip->Play(true);
}
