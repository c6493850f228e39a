#include "toolkit/controls/x_combo_box.h"

#include <QWheelEvent>

namespace {

/// A list of some 200 pixels.
constexpr int VisibleItems = 14;

} // namespace

XComboBox::XComboBox(QWidget* parent) : QComboBox(parent)
{
    setMaxVisibleItems(VisibleItems);
    setInsertPolicy(NoInsert);
}

void XComboBox::MakeEditable(bool autocomplete)
{
    setEditable(true); // comes with an inline completer that ignores case
    if (!autocomplete)
        setCompleter(nullptr);
}

void XComboBox::keyPressEvent(QKeyEvent* event)
{
    QComboBox::keyPressEvent(event);
    // Return goes on to the dialog's default button even when it has just accepted a completion.
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        event->ignore();
}

void XComboBox::wheelEvent(QWheelEvent* event)
{
    if (forwardWheel)
        event->ignore();
    else
        QComboBox::wheelEvent(event);
}

int AddComboItemIndexed(QComboBox& combo, const QString& text)
{
    const int index = combo.count();
    combo.addItem(text, index);
    return index;
}

void ComboAddAndSelect(QComboBox& combo, const QString& text, bool addOnlyIfMissing, const QString& selectText)
{
    if (!addOnlyIfMissing || combo.findText(text, Qt::MatchStartsWith) < 0)
        combo.addItem(text);
    if (const int found = combo.findText(selectText, Qt::MatchStartsWith); found >= 0 && !selectText.isEmpty())
        combo.setCurrentIndex(found);
    if (combo.currentIndex() < 0)
        combo.setCurrentIndex(0);
}

void FillComboFromArray(QComboBox& combo, const QStringList& strings, int index)
{
    combo.addItems(strings);
    combo.setCurrentIndex(index);
}

void FillComboWithNumbers(QComboBox& combo, int from, int to)
{
    for (qint64 number = from; number <= to; ++number)
        combo.addItem(QString::number(number));
}

int SelectComboItemByText(QComboBox& combo, const QString& text, bool selectFirst)
{
    const int index = combo.findText(text);
    if (index >= 0 || selectFirst)
        combo.setCurrentIndex(std::max(index, 0));
    return index;
}
