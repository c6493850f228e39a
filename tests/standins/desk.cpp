// The user at the desk of the built program. It does what the test writes to the program's standard input, with mouse
// and keyboard, and answers on standard output once that was possible.
#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QGenericPlugin>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenu>
#include <QSocketNotifier>
#include <QTest>
#include <QThread>
#include <QTimer>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;

/// On a busy computer the program can take long.
constexpr std::chrono::minutes Patience{2};
constexpr std::chrono::milliseconds Period{10};

QMainWindow* MainWindow()
{
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (auto* main = qobject_cast<QMainWindow*>(window); main && main->isVisible())
            return main;
    }
    return nullptr;
}

/// What the user can reach now: the dialog on top, or else every inner window.
QList<QWidget*> OpenWindows()
{
    if (QWidget* dialog = QApplication::activeModalWidget())
        return {dialog};
    QList<QWidget*> windows;
    const QMainWindow* main = MainWindow();
    for (QMdiSubWindow* window : main ? main->findChildren<QMdiSubWindow*>() : QList<QMdiSubWindow*>()) {
        if (window->isVisible())
            windows += window;
    }
    return windows;
}

/// Messages share their title, and differ by their text.
bool Shows(const QWidget& window, const QString& text)
{
    const QList<QLabel*> labels = window.findChildren<QLabel*>();
    return window.windowTitle().contains(text) ||
           std::ranges::any_of(labels, [&](const QLabel* label) { return label->text().contains(text); });
}

/// For whoever reads why a test failed.
QString Describe(const QWidget& window)
{
    QStringList texts{'"' + window.windowTitle() + '"'};
    for (const QWidget* control : window.findChildren<QWidget*>()) {
        if (const QString text = control->property("text").toString(); control->isVisible() && !text.isEmpty())
            texts += control->objectName() + '=' + text.simplified();
    }
    return texts.join(" | ");
}

/// The control with that id or text, if the user can use it.
template <class Control>
Control* Usable(const QWidget& window, const QString& name)
{
    for (Control* control : window.findChildren<Control*>()) {
        const bool isNamed = control->objectName() == name || control->property("text").toString().remove('&') == name;
        if (isNamed && control->isVisible() && control->isEnabled())
            return control;
    }
    return nullptr;
}

class Desk : public QObject {
public:
    Desk()
    {
        connect(&m_input, &QSocketNotifier::activated, this, [this] { Read(); });
        // Not from the timer's own slot: it could not fire again for a dialog that the request opens.
        connect(
            &m_timer, &QTimer::timeout, this, [this] { Serve(); }, Qt::QueuedConnection);
        m_timer.start(Period);
    }

private:
    void Read()
    {
        char text[4096];
        const ssize_t length = read(STDIN_FILENO, text, sizeof text);
        if (length <= 0)
            m_input.setEnabled(false);
        else
            m_received.append(text, length);
        if (m_received.endsWith('\n')) {
            m_request = QString::fromUtf8(m_received.chopped(1)).split('\t');
            m_received.clear();
            m_deadline = Clock::now() + Patience;
        }
    }

    void Serve()
    {
        // A program that still starts pumps events, but takes no user. A request may also end after later ones, when it
        // opened their dialog.
        if (QThread::currentThread()->loopLevel() == 0 || m_request.isEmpty() ||
            Serve(m_request[0], m_request.value(1), m_request.value(2), m_request.value(3)) ||
            Clock::now() < m_deadline)
            return;
        QStringList found;
        for (const QWidget* window : OpenWindows())
            found += Describe(*window);
        Answer("cannot " + m_request.join(' ') + " in " + found.join("; "));
    }

    /// False when that is not possible yet.
    bool Serve(const QString verb, const QString title, const QString control, const QString text)
    {
        if (verb == "choose" || verb == "await")
            return Choose(title, verb == "choose");
        for (const QWidget* window : OpenWindows()) {
            if (Shows(*window, title))
                return verb == "type" ? Type(*window, control, text) : Click(*window, control);
        }
        return false;
    }

    /// Comes before the deed, which may open a dialog and return when that closes.
    void Answer(const QString& text)
    {
        m_request.clear();
        std::printf("desk: %s\n", qPrintable(text));
        std::fflush(stdout);
    }

    bool Click(const QWidget& window, const QString& name)
    {
        auto* button = Usable<QAbstractButton>(window, name);
        if (!button)
            return false;
        Answer("done");
        QTest::mouseClick(button, Qt::LeftButton);
        return true;
    }

    bool Type(const QWidget& window, const QString& name, const QString& text)
    {
        auto* field = Usable<QLineEdit>(window, name);
        if (!field)
            return false;
        Answer("done");
        field->setFocus();
        field->selectAll();
        QTest::keyClicks(field, text);
        return true;
    }

    /// A command of the main menu, once it is enabled.
    bool Choose(const QString& id, bool run)
    {
        const QMainWindow* main = QApplication::activeModalWidget() ? nullptr : MainWindow();
        for (QMenu* menu : main ? main->findChildren<QMenu*>() : QList<QMenu*>()) {
            for (QAction* command : menu->actions()) {
                if (command->objectName() != id)
                    continue;
                emit menu->aboutToShow();
                const bool isEnabled = command->isEnabled();
                emit menu->aboutToHide();
                if (!isEnabled)
                    return false;
                Answer("done");
                if (run)
                    command->trigger();
                return true;
            }
        }
        return false;
    }

    QSocketNotifier m_input{STDIN_FILENO, QSocketNotifier::Read};
    QTimer m_timer;
    QByteArray m_received;
    QStringList m_request;
    Clock::time_point m_deadline;
};

} // namespace

class DeskPlugin : public QGenericPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "desk.json")

public:
    QObject* create(const QString&, const QString&) override { return new Desk; }
};

#include "desk.moc"
