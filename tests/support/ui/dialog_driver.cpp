#include "support/ui/dialog_driver.h"

#include "toolkit/dialogs/busy_dialogs.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QTest>

#include <gtest/gtest.h>

namespace {

QString AllLabels(const QWidget& window)
{
    QStringList texts;
    for (const QLabel* label : window.findChildren<QLabel*>())
        texts << label->text();
    return texts.join('\n').trimmed();
}

std::string Describe(const QWidget& dialog)
{
    return ('"' + dialog.windowTitle() + "\": " + AllLabels(dialog)).toStdString();
}

void ForceClosed(QWidget& window)
{
    if (auto* dialog = qobject_cast<QDialog*>(&window))
        dialog->done(IdCancel);
    else
        window.hide();
}

QWidget& Usable(QWidget& window, int id)
{
    QWidget& control = Control(window, id);
    if (!control.isEnabled() || !control.isVisibleTo(&window))
        throw std::runtime_error("control " + std::to_string(id) + " is disabled or hidden");
    return control;
}

} // namespace

DialogDriver::DialogDriver()
{
    QObject::connect(&m_timer, &QTimer::timeout, [this] { Poll(); });
    m_timer.start(1);
}

DialogDriver::~DialogDriver()
{
    EXPECT_TRUE(m_steps.empty()) << m_steps.size() << " expected dialog(s) never opened";
}

DialogDriver& DialogDriver::OnDialog(Step step)
{
    m_steps.push_back(std::move(step));
    return *this;
}

DialogDriver& DialogDriver::OnMessage(const QString& expected, int buttonId)
{
    return OnDialog([expected, buttonId](QWidget& box) {
        EXPECT_TRUE(AllLabels(box).contains(expected)) << Describe(box) << "\nlacks: " << expected.toStdString();
        Click(box, buttonId);
    });
}

void DialogDriver::Poll()
{
    QWidget* dialog = QApplication::activeModalWidget();
    if (!dialog || std::ranges::find(m_served, dialog, &QPointer<QWidget>::data) != m_served.end())
        return;
    m_served.emplace_back(dialog);
    // Not from the timer's own slot: it could not fire again for a dialog that the step opens. By another timer, as the
    // program serves none while it only paints, when a user can do nothing either.
    QTimer::singleShot(std::chrono::milliseconds(1), &m_timer, [this, guarded = m_served.back()] {
        if (guarded && guarded->isVisible())
            Serve(*guarded);
        std::erase(m_served, guarded);
    });
}

void DialogDriver::Serve(QWidget& dialog)
{
    // Progress is shown when work takes long, as on a busy computer, and needs no answer. The test of devices at a
    // start may come before any dialog that is expected.
    if (dynamic_cast<XBusyDialog*>(&dialog) &&
        (m_steps.empty() || dialog.windowTitle().startsWith("Testing device connection")))
        return;
    if (m_steps.empty()) {
        ADD_FAILURE() << "unexpected dialog " << Describe(dialog);
        ForceClosed(dialog);
        return;
    }
    const Step step = std::move(m_steps.front());
    m_steps.pop_front();
    const QPointer<QWidget> guarded = &dialog;
    try {
        step(dialog);
    } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
    }
    if (guarded && guarded->isVisible()) {
        ADD_FAILURE() << "the step left its dialog open: " << Describe(dialog);
        ForceClosed(dialog);
    }
}

void Click(QWidget& window, int id)
{
    Usable(window, id);
    Control<QAbstractButton>(window, id).click();
}

void Type(QWidget& window, int id, const QString& text)
{
    QWidget& control = Usable(window, id);
    control.setFocus();
    QTest::keyClick(&control, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(&control, Qt::Key_Delete);
    for (const QChar character : text) {
        const Qt::Key key = character == '\n' ? Qt::Key_Return : Qt::Key_unknown;
        QTest::sendKeyEvent(QTest::Click, &control, key, QString(character), Qt::NoModifier);
    }
}

void Choose(QWidget& window, int id, const QString& entry)
{
    if (auto* combo = qobject_cast<QComboBox*>(&Usable(window, id))) {
        const int index = combo->findText(entry);
        ASSERT_GE(index, 0) << "no entry " << entry.toStdString();
        combo->setCurrentIndex(index);
        emit combo->activated(index);
        return;
    }
    auto& list = Control<QListWidget>(window, id);
    const QList<QListWidgetItem*> items = list.findItems(entry, Qt::MatchExactly);
    ASSERT_FALSE(items.isEmpty()) << "no entry " << entry.toStdString();
    list.scrollToItem(items.front());
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(items.front()).center());
    QApplication::sendPostedEvents();
}

void Press(QWidget& window, Qt::Key key, Qt::KeyboardModifiers modifiers)
{
    QTest::keyClick(window.focusWidget() ? window.focusWidget() : &window, key, modifiers);
}

QString TextOf(const QWidget& window, int id)
{
    const QWidget& control = Control(window, id);
    if (const auto* combo = qobject_cast<const QComboBox*>(&control))
        return combo->currentText();
    if (const auto* lines = qobject_cast<const QPlainTextEdit*>(&control))
        return lines->toPlainText();
    return control.property("text").toString();
}

void FireTimers(QObject& window)
{
    const QList<QTimer*> found = window.findChildren<QTimer*>();
    for (const QPointer<QTimer>& timer : QList<QPointer<QTimer>>(found.begin(), found.end())) {
        if (!timer || !timer->isActive())
            continue;
        if (timer->isSingleShot())
            timer->stop();
        QMetaObject::invokeMethod(timer, "timeout");
    }
}
