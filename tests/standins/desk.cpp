// The user at the desk of the built program. It does what the test writes to the program's standard input, with mouse
// and keyboard, and answers on standard output once that was possible.
#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QDockWidget>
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

constexpr std::chrono::milliseconds Period{10};
/// Counted, not timed: on a busy computer the program takes longer for each. That is ten times what any request needs.
constexpr int MostAttempts = 2000;

QMainWindow* MainWindow()
{
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (auto* main = qobject_cast<QMainWindow*>(window); main && main->isVisible())
            return main;
    }
    return nullptr;
}

/// What the user can reach now: the dialog on top, or else every inner window and docked bar.
QList<QWidget*> OpenWindows()
{
    if (QWidget* dialog = QApplication::activeModalWidget())
        return {dialog};
    QList<QWidget*> windows;
    QMainWindow* main = MainWindow();
    for (QWidget* window : main ? main->findChildren<QWidget*>() : QList<QWidget*>()) {
        const bool isInner = qobject_cast<QMdiSubWindow*>(window) || qobject_cast<QDockWidget*>(window);
        if (isInner && window->isVisible())
            windows += window;
    }
    if (main)
        windows += main;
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
    for (const QAbstractItemView* view : window.findChildren<QAbstractItemView*>()) {
        for (int column = 0; view->isVisible() && view->model() && column < view->model()->columnCount(); ++column)
            texts += view->model()->index(0, column).data().toString();
    }
    return texts.join(" | ");
}

/// The control with that id or text, if the user sees it and can use it, or cannot.
template <class Control>
Control* Find(const QWidget& window, const QString& name, bool enabled = true)
{
    for (Control* control : window.findChildren<Control*>()) {
        const bool isNamed = control->objectName() == name || control->property("text").toString().remove('&') == name;
        if (isNamed && control->isVisible() && control->isEnabled() == enabled)
            return control;
    }
    return nullptr;
}

class Desk : public QObject {
public:
    Desk()
    {
        connect(&m_input, &QSocketNotifier::activated, this, [this] { Read(); });
        // Not from the timer's own slot: it could not fire again for a dialog that the request opens. By another timer,
        // as the program serves none while it only paints, when a user can do nothing either.
        connect(&m_timer, &QTimer::timeout, this,
                [this] { QTimer::singleShot(std::chrono::milliseconds(1), this, [this] { Serve(); }); });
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
            m_attempts = 0;
        }
    }

    void Serve()
    {
        // A program that still starts pumps events, but takes no user. A request may also end after later ones, when it
        // opened their dialog.
        if (QThread::currentThread()->loopLevel() == 0 || m_request.isEmpty() ||
            Serve(m_request[0], m_request.value(1), m_request.value(2), m_request.value(3)) ||
            ++m_attempts < MostAttempts)
            return;
        QStringList found;
        for (const QWidget* window : OpenWindows())
            found += Describe(*window);
        Answer("cannot " + m_request.join(' ') + " in " + found.join("; "));
    }

    /// False when that is not possible yet.
    bool Serve(const QString verb, const QString title, const QString control, const QString text)
    {
        if (control.isEmpty())
            return UseMenu(verb, title);
        for (const QWidget* window : OpenWindows()) {
            if (!Shows(*window, title))
                continue;
            if (verb == "refused") {
                if (Find<QAbstractButton>(*window, control, false))
                    Answer("done");
                return m_request.isEmpty();
            }
            if (verb == "open")
                return ClickCell(*window, control, true);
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
        auto* button = Find<QAbstractButton>(window, name);
        if (!button)
            return ClickCell(window, name);
        Answer("done");
        QTest::mouseClick(button, Qt::LeftButton);
        return true;
    }

    /// The first cell with that text in a table or list.
    bool ClickCell(const QWidget& window, const QString& text, bool twice = false)
    {
        for (QAbstractItemView* view : window.findChildren<QAbstractItemView*>()) {
            const QAbstractItemModel* model = view->isVisible() ? view->model() : nullptr;
            for (int row = 0; model && row < model->rowCount(); ++row) {
                for (int column = 0; column < model->columnCount(); ++column) {
                    const QModelIndex cell = model->index(row, column);
                    if (cell.data().toString() != text)
                        continue;
                    view->scrollTo(cell);
                    Answer("done");
                    const QPoint place = view->visualRect(cell).center();
                    QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, place);
                    // This is the second click alone.
                    if (twice)
                        QTest::mouseDClick(view->viewport(), Qt::LeftButton, {}, place);
                    return true;
                }
            }
        }
        return false;
    }

    bool Type(const QWidget& window, const QString& name, const QString& text)
    {
        const auto* box = Find<QComboBox>(window, name);
        QLineEdit* field = box ? box->lineEdit() : Find<QLineEdit>(window, name);
        if (!field)
            return false;
        Answer("done");
        field->setFocus();
        field->selectAll();
        QTest::keyClicks(field, text);
        return true;
    }

    /// A command of the main menu.
    bool UseMenu(const QString& verb, const QString& id)
    {
        const QMainWindow* main = QApplication::activeModalWidget() ? nullptr : MainWindow();
        for (QMenu* menu : main ? main->findChildren<QMenu*>() : QList<QMenu*>()) {
            for (QAction* command : menu->actions()) {
                if (command->objectName() != id)
                    continue;
                emit menu->aboutToShow();
                const bool isEnabled = command->isEnabled();
                emit menu->aboutToHide();
                if (isEnabled == (verb == "refused"))
                    return false;
                Answer("done");
                if (verb == "choose")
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
    int m_attempts = 0;
};

} // namespace

class DeskPlugin : public QGenericPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "desk.json")

public:
    QObject* create(const QString&, const QString&) override { return new Desk; }
};

#include "desk.moc"
