#pragma once

#include "toolkit/controls/ui_text.h"

#include <QDateEdit>
#include <QLabel>
#include <QSlider>
#include <QSpinBox>

#include <functional>

/// A label that never reads its text as mark-up.
class XStatic : public QLabel {
public:
    explicit XStatic(const UiText& text = {}, QWidget* parent = nullptr);
};

class XSliderCtrl : public QSlider {
public:
    explicit XSliderCtrl(QWidget* parent = nullptr);
};

/// A whole number with up and down arrows. A typed number outside the range stays as typed, so that a form can refuse
/// it with a message; value() is then the last one that was in range.
class XSpinButtonCtrl : public QSpinBox {
public:
    explicit XSpinButtonCtrl(QWidget* parent = nullptr);

    /// Unlike setValue, shows a number outside the range as it is.
    void SetNumber(int number);
    bool HoldsValidNumber() const;

protected:
    QValidator::State validate(QString& input, int& position) const override;
    void focusOutEvent(QFocusEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void KeepingWrongEntry(const std::function<void()>& action);
};

/// A date with a drop-down calendar, in the user's date order and with the user's first day of the week. Typed digits
/// replace the selected day, month or year, whatever the others are; a year may have two.
class XDateTimeCtrl : public QDateEdit {
public:
    explicit XDateTimeCtrl(QWidget* parent = nullptr);

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    QValidator::State validate(QString& input, int& position) const override;

private:
    void TypeDigit(QChar digit);
    void EndEntry();
    bool SelectNextPart();

    Section m_part = NoSection; ///< The one that is typed.
    QString m_entry;            ///< Its digits, until they are complete or left.
    bool m_wentOn = false;      ///< The last digit has led to the next part. A separator or Tab may still follow it.
    int m_day = 0;              ///< As typed. The month that is shown meanwhile may be too short for it.
};

/// A time of day with seconds. Typed digits replace the selected hours, minutes or seconds.
class XTimeCtrl : public QTimeEdit {
public:
    explicit XTimeCtrl(QWidget* parent = nullptr);

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool m_wentOn = false; ///< The last digit has led to the next part. A separator or Tab may still follow it.
};
