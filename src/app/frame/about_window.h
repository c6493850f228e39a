#pragma once

#include "toolkit/frames/splash_window.h"

/// The program's picture with its version and whom to ask. A click or a key closes it.
class AboutWnd : public CSplashWnd {
public:
    AboutWnd();

    static QString VersionLine();

protected:
    void paintEvent(QPaintEvent* event) override;
};
