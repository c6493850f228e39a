#include "features/project_editor/ui/grid/dialogs/marker_dialog.h"

#include "features/project_editor/grid_cells.h"
#include "features/project_editor/paint/marker_drawing.h"

#include <QAbstractItemView>
#include <QPainter>

namespace {

constexpr QSize SymbolSize(42, 18);
constexpr int ListWidth = 100;

} // namespace

MarkerBox::MarkerBox(QWidget* parent) : XComboBox(parent)
{
    setIconSize(SymbolSize);
    view()->setMinimumWidth(ListWidth);
    for (const QString& name : MarkerNames()) {
        if (!name.isEmpty()) {
            addItem(name);
            continue;
        }
        QPixmap symbol(SymbolSize * devicePixelRatio());
        symbol.setDevicePixelRatio(devicePixelRatio());
        symbol.fill(Qt::transparent);
        QPainter painter(&symbol);
        DrawMarker(painter, {}, count());
        painter.end();
        addItem(symbol, {});
    }
}

MarkerDialog::MarkerDialog() : XDialog("Marker input"), m_box(new MarkerBox)
{
    Body().Add(IdList, m_box);
}

void MarkerDialog::OnInitDialog()
{
    m_box->setCurrentIndex(marker);
}

void MarkerDialog::OnOK()
{
    marker = m_box->currentIndex();
    XDialog::OnOK();
}
