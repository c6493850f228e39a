#pragma once

#include "toolkit/frames/mdi_frame.h"

/// Keeps a frame and its view from being deleted during work that runs the event loop, such as a dialog. The frame may
/// still be closed meanwhile; it is then deleted afterwards. GUI thread only.
class FrameHold {
public:
    explicit FrameHold(MDIFrame& frame)
        : m_frame(frame), m_outermost(frame.testAttribute(Qt::WA_DeleteOnClose) && !frame.IsClosed())
    {
        frame.setAttribute(Qt::WA_DeleteOnClose, false);
    }

    ~FrameHold()
    {
        if (!m_outermost)
            return;
        m_frame.setAttribute(Qt::WA_DeleteOnClose);
        if (m_frame.IsClosed())
            m_frame.deleteLater();
    }

    FrameHold(const FrameHold&) = delete;
    FrameHold& operator=(const FrameHold&) = delete;

private:
    MDIFrame& m_frame;
    const bool m_outermost;
};
