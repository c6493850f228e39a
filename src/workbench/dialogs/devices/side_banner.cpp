#include "workbench/dialogs/devices/side_banner.h"

#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_type_rules.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/dialogs/x_dialog.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/style/icons.h"

#include <QEvent>
#include <QLayout>
#include <QLinearGradient>
#include <QPainter>

namespace {

constexpr Color BannerColor = 0xE08F00;
constexpr int BareWidth = 44;
constexpr int WidthWithIcon = 66;
constexpr int IconSize = 32;
constexpr int EndMargin = 20;
constexpr int TitlePixels = 17;

QFont TitleFont(QFont font)
{
    font.setPixelSize(TitlePixels);
    font.setBold(true);
    return font;
}

} // namespace

SideBanner& SideBanner::Init(XDialog& dialog, int deviceIndex)
{
    auto* banner = new SideBanner(&dialog);
    SetControlId(*banner, Id);
    if (deviceIndex >= 0) {
        banner->title = GetDevice(deviceIndex).name;
        banner->icon = NamedIcon(GetDevicePictureName(GetDevice(deviceIndex).type));
        const int titleLength = QFontMetrics(TitleFont(banner->font())).horizontalAdvance(banner->title);
        // With a minimum height of its own, the dialog would no longer grow with its fields.
        dialog.SetInitialSize(0, 3 * EndMargin + IconSize + titleLength);
    }
    banner->resize(deviceIndex >= 0 ? WidthWithIcon : BareWidth, dialog.height());
    if (QLayout* layout = dialog.layout())
        layout->setContentsMargins(layout->contentsMargins() + QMargins(banner->width(), 0, 0, 0));
    dialog.installEventFilter(banner);
    return *banner;
}

bool SideBanner::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Resize)
        resize(width(), parentWidget()->height());
    return false;
}

void SideBanner::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    QLinearGradient gradient(0, height(), 0, 0);
    gradient.setColorAt(icon.isNull() ? 1 : 0, ToQColor(BannerColor));
    gradient.setColorAt(icon.isNull() ? 0 : 1, Qt::white);
    painter.fillRect(rect(), gradient);
    icon.paint(&painter, (width() - IconSize) / 2, EndMargin, IconSize, IconSize);

    painter.setFont(TitleFont(font()));
    painter.translate(0, height());
    painter.rotate(-90);
    const int room = height() - 2 * EndMargin - IconSize;
    painter.drawText(QRect(EndMargin, 0, room, width()), Qt::AlignVCenter,
                     painter.fontMetrics().elidedText(title, Qt::ElideRight, room));
}
