#include "app/frame/about_window.h"

#include "common/format.h"
#include "common/system/file_version_info.h"

#include <QPainter>

namespace {

constexpr int VersionTop = 115;
constexpr int VersionHeight = 17;
constexpr int ContactAboveBottom = 40;
constexpr int ContactHeight = 14;
constexpr auto ContactLine = "For support, ask the supplier of your installation";

void DrawCentred(QPainter& painter, const QRect& window, int top, int cellHeight, const QString& line)
{
    QFont font = painter.font();
    font.setPixelSize(cellHeight * 5 / 6);
    font.setBold(true);
    painter.setFont(font);
    painter.drawText(window.adjusted(0, top, 0, 0), Qt::AlignHCenter | Qt::AlignTop, line);
}

} // namespace

AboutWnd::AboutWnd()
{
    bitmapResource = ":/pictures/about.svg";
    filterEnabled = true;
}

QString AboutWnd::VersionLine()
{
    return Format("%s (%s)", FileVersionInfo::OfProgram().ToText(), __DATE__);
}

void AboutWnd::paintEvent(QPaintEvent* event)
{
    CSplashWnd::paintEvent(event);
    if (!filePath.isEmpty())
        return;
    QPainter painter(this);
    painter.setPen(Qt::black);
    DrawCentred(painter, rect(), VersionTop, VersionHeight, VersionLine());
    DrawCentred(painter, rect(), height() - ContactAboveBottom, ContactHeight, ContactLine);
}
