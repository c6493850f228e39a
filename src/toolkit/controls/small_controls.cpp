#include "toolkit/controls/small_controls.h"

#include "common/time/locale_settings.h"

#include <QCalendarWidget>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpression>

namespace {

QString DateFormat(const LocaleSettings& locale)
{
    const QChar separator = QChar::fromLatin1(locale.dateSeparator);
    switch (locale.dateOrder) {
    case DateOrder::MonthDayYear:
        return QStringList{"MM", "dd", "yyyy"}.join(separator);
    case DateOrder::YearMonthDay:
        return QStringList{"yyyy", "MM", "dd"}.join(separator);
    default:
        return QStringList{"dd", "MM", "yyyy"}.join(separator);
    }
}

} // namespace

XStatic::XStatic(const UiText& text, QWidget* parent) : QLabel(parent)
{
    setTextFormat(Qt::PlainText);
    setText(text);
}

XSliderCtrl::XSliderCtrl(QWidget* parent) : QSlider(Qt::Horizontal, parent) {}

XSpinButtonCtrl::XSpinButtonCtrl(QWidget* parent) : QSpinBox(parent)
{
    setLocale(QLocale::c());
}

void XSpinButtonCtrl::SetNumber(int number)
{
    setValue(number);
    if (number != value())
        lineEdit()->setText(QString::number(number));
}

bool XSpinButtonCtrl::HoldsValidNumber() const
{
    QString input = text();
    int position = 0;
    return QSpinBox::validate(input, position) == QValidator::Acceptable;
}

QValidator::State XSpinButtonCtrl::validate(QString& input, int& position) const
{
    static const QRegularExpression number(R"(^-?\d{0,10}$)");
    const QValidator::State state = QSpinBox::validate(input, position);
    return state == QValidator::Invalid && input.contains(number) ? QValidator::Intermediate : state;
}

void XSpinButtonCtrl::focusOutEvent(QFocusEvent* event)
{
    KeepingWrongEntry([&] { QSpinBox::focusOutEvent(event); });
}

void XSpinButtonCtrl::showEvent(QShowEvent* event)
{
    KeepingWrongEntry([&] { QSpinBox::showEvent(event); });
}

void XSpinButtonCtrl::keyPressEvent(QKeyEvent* event)
{
    if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && !HoldsValidNumber())
        event->ignore();
    else
        QSpinBox::keyPressEvent(event);
}

void XSpinButtonCtrl::KeepingWrongEntry(const std::function<void()>& action)
{
    const bool wrong = !HoldsValidNumber();
    const QString entry = text();
    action();
    if (wrong)
        lineEdit()->setText(entry);
}

XDateTimeCtrl::XDateTimeCtrl(QWidget* parent) : QDateEdit(parent)
{
    const LocaleSettings& locale = TheLocaleSettings();
    setTimeSpec(Qt::UTC); // a local day can lack its midnight
    setDisplayFormat(DateFormat(locale));
    setCalendarPopup(true);
    calendarWidget()->setFirstDayOfWeek(static_cast<Qt::DayOfWeek>(Qt::Monday + locale.firstDayOfWeek));
}
