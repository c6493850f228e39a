#include "toolkit/frames/tip_box.h"

#include "common/strings/string_lists.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/widget_drawing.h"

#include <QPainter>

#include <algorithm>

namespace {

constexpr int DistanceBelowPoint = 20;
constexpr int FontCellHeight = 16;
constexpr QSize Padding(8, 2);
constexpr QPoint TextOffset(3, 1);
constexpr QColor GroundColor(248, 248, 200);

class Box : public QWidget {
public:
    Box(QWidget& window, const QString& text) : QWidget(&window), m_lines(SplitString(text, '\n'))
    {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        setFont(MakeFont("Tahoma", FontCellHeight));
        int width = 0;
        for (const QString& line : m_lines)
            width = std::max(width, fontMetrics().horizontalAdvance(line));
        resize(QSize(width, static_cast<int>(m_lines.size()) * fontMetrics().height()) + Padding);
    }

protected:
    void paintEvent(QPaintEvent* /*event*/) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), GroundColor);
        DrawFrameInside(painter, rect(), Qt::black);
        painter.setPen(Qt::black);
        QPoint baseline = TextOffset + QPoint(0, fontMetrics().ascent());
        for (const QString& line : m_lines) {
            painter.drawText(baseline, line);
            baseline.ry() += fontMetrics().height();
        }
    }

private:
    QStringList m_lines;
};

} // namespace

TipBox::~TipBox()
{
    Hide();
}

void TipBox::Show(QWidget& window, int x, int y, const QString& text)
{
    if (IsShown())
        return;
    m_box = new Box(window, text);
    m_box->move(x, y + DistanceBelowPoint);
    m_box->show();
}

void TipBox::Hide()
{
    delete m_box;
}

bool TipBox::IsShown() const
{
    return !m_box.isNull();
}

QRect TipBox::BoxRect() const
{
    return m_box ? m_box->geometry() : QRect();
}
