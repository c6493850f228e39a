#include "toolkit/menus/popup_menu.h"

#include "toolkit/menus/command_registry.h"
#include "toolkit/menus/menu_replacements.h"
#include "toolkit/paint/widget_drawing.h"

#include <QPainter>
#include <QWidgetAction>
#include <qdrawutil.h>

namespace {

constexpr QColor CaptionColor{153, 180, 209};
constexpr QColor CaptionGradientColor{185, 209, 234};
constexpr int CheckMarkWidth = 15;
constexpr int TitleIndent = CheckMarkWidth + 8;
constexpr int TitlePadding = 2;

class TitleStrip : public QWidget {
public:
    TitleStrip(const CTitleMenu& menu, const QString& title) : m_menu(menu), m_title(title)
    {
        QFont bold = font();
        bold.setBold(true);
        setFont(bold);
    }

    QSize sizeHint() const override
    {
        return fontMetrics().size(Qt::TextSingleLine, m_title) + QSize(TitleIndent + TitlePadding, TitlePadding);
    }

protected:
    void paintEvent(QPaintEvent* /*event*/) override
    {
        QPainter painter(this);
        if (m_menu.leftColor == m_menu.rightColor)
            painter.fillRect(rect(), m_menu.leftColor);
        else
            FillGradientRect(painter, rect().adjusted(0, 0, -1, -1), m_menu.leftColor, m_menu.rightColor,
                             Qt::Horizontal);
        if (m_menu.drawEdge)
            qDrawShadePanel(&painter, rect(), palette(), true);
        painter.setPen(m_menu.textColor);
        painter.drawText(rect().adjusted(TitleIndent, 0, 0, 0), Qt::AlignVCenter | Qt::TextSingleLine, m_title);
    }

private:
    const CTitleMenu& m_menu;
    QString m_title;
};

void AddItems(QMenu& menu, const std::vector<MenuItem>& items, const CommandSet* window)
{
    for (const MenuItem& item : items) {
        if (item.id != 0)
            menu.addAction(TheCommandRegistry().CreateAlias(item.id, item.text, &menu, window));
        else if (item.items.empty())
            menu.addSeparator();
        else
            AddItems(*menu.addMenu(item.text), item.items, window);
    }
    UpdateStatesOnOpening(menu);
}

} // namespace

void FillPopupMenu(QMenu& menu, const std::vector<MenuItem>& items, const CommandSet* window)
{
    AddItems(menu, items, window);
    ApplyPopupMenuReplacements(menu);
}

void UpdateStatesOnOpening(QMenu& menu)
{
    QObject::connect(&menu, &QMenu::aboutToShow, &menu, [&menu] { TheCommandRegistry().UpdateStates(menu.actions()); });
}

CTitleMenu::CTitleMenu(QWidget* parent)
    : QMenu(parent), leftColor(CaptionColor), rightColor(CaptionGradientColor), textColor(Qt::black)
{
}

void CTitleMenu::AddTitle(const QString& title)
{
    auto* item = new QWidgetAction(this);
    item->setDefaultWidget(new TitleStrip(*this, title));
    item->setEnabled(false);
    insertAction(actions().value(0), item);
}

std::unique_ptr<CTitleMenu> LoadTitledPopupMenu(const std::vector<MenuItem>& items, const QString& title,
                                                const CommandSet* window)
{
    auto menu = std::make_unique<CTitleMenu>();
    FillPopupMenu(*menu, items, window);
    menu->AddTitle(title);
    return menu;
}
