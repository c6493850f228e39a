#include "toolkit/controls/small_controls.h"

#include "common/prompts.h"
#include "common/time/calendar.h"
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
    lineEdit()->installEventFilter(this);
}

bool XDateTimeCtrl::event(QEvent* event)
{
    const auto type = event->type();
    const bool leaves = type == QEvent::FocusOut || type == QEvent::MouseButtonPress || type == QEvent::Wheel;
    const int key = type == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key == Qt::Key_Tab && std::exchange(m_wentOn, false))
        return true;
    if (leaves || key == Qt::Key_Tab || key == Qt::Key_Backtab)
        EndEntry();
    if (leaves)
        m_day = 0;
    return QDateEdit::event(event);
}

bool XDateTimeCtrl::eventFilter(QObject* watched, QEvent* event)
{
    if (watched == lineEdit() && event->type() == QEvent::MouseButtonPress)
        EndEntry();
    if (watched == lineEdit() && event->type() == QEvent::MouseButtonRelease && !lineEdit()->hasSelectedText())
        setSelectedSection(currentSection());
    return QDateEdit::eventFilter(watched, event);
}

void XDateTimeCtrl::keyPressEvent(QKeyEvent* event)
{
    // Digits and separators may need them.
    if (event->key() == Qt::Key_Shift || event->key() == Qt::Key_CapsLock || event->key() == Qt::Key_NumLock)
        return;
    const QChar typed = event->text().isEmpty() ? QChar() : event->text().front();
    // Somebody has deleted some digits of a part and types others in their place.
    const bool completesPart = m_entry.isEmpty() && !lineEdit()->hasSelectedText() &&
                               !lineEdit()->hasAcceptableInput() && !sectionText(currentSection()).isEmpty();
    if (typed.isDigit() && !completesPart)
        return TypeDigit(typed);
    const bool wentOn = m_wentOn;
    EndEntry();
    if (typed.isPunct() || typed == u' ') {
        interpretText();
        if (!wentOn)
            SelectNextPart();
        return;
    }
    m_day = 0;
    const int part = currentSectionIndex();
    QDateEdit::keyPressEvent(event);
    m_wentOn = typed.isDigit() && currentSectionIndex() != part;
}

/// An unfinished entry is no date yet.
QValidator::State XDateTimeCtrl::validate(QString& input, int& position) const
{
    return m_entry.isEmpty() ? QDateEdit::validate(input, position) : QValidator::Intermediate;
}

void XDateTimeCtrl::TypeDigit(QChar digit)
{
    if (m_entry.isEmpty())
        m_part = lineEdit()->selectedText() == text() ? sectionAt(0) : currentSection();
    const QString entry = std::exchange(m_entry, QString()) + digit;
    setDate(date());
    setSelectedSection(m_part);
    m_entry = entry;
    m_wentOn = false;
    if (entry.size() == (m_part == YearSection ? 4 : 2)) {
        EndEntry();
        m_wentOn = SelectNextPart();
        return;
    }
    const QSignalBlocker quiet(lineEdit());
    lineEdit()->insert(entry);
}

void XDateTimeCtrl::EndEntry()
{
    m_wentOn = false;
    if (m_entry.isEmpty())
        return;
    const qsizetype digits = m_entry.size();
    const int number = std::exchange(m_entry, QString()).toInt();
    int year = date().year();
    int month = date().month();
    bool isPossible = number > 0;
    if (m_part == YearSection) {
        year = digits == 2 ? ExpandTwoDigitYear(number) : number;
        isPossible = year >= minimumDate().year() && year <= maximumDate().year();
    } else if (m_part == MonthSection) {
        month = number;
        isPossible &= number <= MonthsPerYear;
    } else {
        isPossible &= number <= 31;
        m_day = isPossible ? number : m_day;
    }
    if (!isPossible)
        BeepDefault();
    const int day = m_day > 0 ? m_day : date().day();
    setDate(isPossible ? QDate(year, month, std::min(day, QDate(year, month, 1).daysInMonth())) : date());
    setSelectedSection(m_part);
}

bool XDateTimeCtrl::SelectNextPart()
{
    int next = currentSectionIndex() + 1;
    while (next < sectionCount() && sectionAt(next) == currentSection()) // the weekday counts as the day
        ++next;
    if (next < sectionCount())
        setSelectedSection(sectionAt(next));
    return next < sectionCount();
}

XTimeCtrl::XTimeCtrl(QWidget* parent) : QTimeEdit(parent)
{
    setDisplayFormat("HH:mm:ss");
}

bool XTimeCtrl::event(QEvent* event)
{
    const bool isTab = event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Tab;
    if ((isTab || event->type() == QEvent::FocusOut) && std::exchange(m_wentOn, false) && isTab)
        return true;
    return QTimeEdit::event(event);
}

void XTimeCtrl::keyPressEvent(QKeyEvent* event)
{
    constexpr int FullPart = 2;
    if (event->key() == Qt::Key_Shift) // the separator may need it
        return;
    const QChar typed = event->text().isEmpty() ? QChar() : event->text().front();
    const bool wentOn = std::exchange(m_wentOn, false);
    const int part = currentSectionIndex();
    if (typed.isPunct()) {
        interpretText();
        if (!wentOn)
            setSelectedSection(sectionAt(part + 1));
        return;
    }
    const QString selected = lineEdit()->selectedText();
    if (typed.isDigit() && selected == text())
        setSelectedSection(HourSection);
    else if (typed.isDigit() && selected.isEmpty() && sectionText(currentSection()).size() == FullPart)
        setSelectedSection(currentSection());
    QTimeEdit::keyPressEvent(event);
    m_wentOn = typed.isDigit() && currentSectionIndex() > part;
}
