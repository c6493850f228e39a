#include "toolkit/dialogs/window_prompts.h"

#include "common/painted_waits.h"
#include "common/system/gui_call.h"
#include "toolkit/dialogs/busy_dialogs.h"
#include "toolkit/dialogs/file_dialog.h"
#include "toolkit/dialogs/input_window.h"
#include "toolkit/dialogs/request_dialog.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/lists/dialogs/rows_dialog.h"
#include "toolkit/menus/command_registry.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QDesktopServices>
#include <QDir>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QThread>
#include <QUrl>
#include <QWindow>

#include <atomic>

namespace {

/// A question during a long operation is asked with the arrow.
class ArrowCursor {
public:
    ArrowCursor() : m_set(QApplication::overrideCursor())
    {
        if (m_set)
            QApplication::setOverrideCursor(Qt::ArrowCursor);
    }

    ~ArrowCursor()
    {
        if (m_set)
            QApplication::restoreOverrideCursor();
    }

private:
    bool m_set;
};

/// Notes what passes while events are pumped. Painting and timers, which never end, do not count as work.
class PumpWatcher : public QObject {
public:
    PumpWatcher() { qApp->installEventFilter(this); }

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->isInputEvent() || event->type() == QEvent::MetaCall)
            result.handledMessage = true;
        if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Pause)
            result.pausePressed = true;
        return false;
    }

    PumpResult result;
};

/// Paints, and leaves timers and sockets for later.
constexpr QEventLoop::ProcessEventsFlags PaintingOnly =
    QEventLoop::ExcludeSocketNotifiers | static_cast<QEventLoop::ProcessEventsFlag>(QEventLoop::X11ExcludeTimers);

/// The caller may not return to the event loop for long, so the window has to be on the screen now.
void ShowAtOnce(QWidget& window)
{
    constexpr int LongestWaitInMilliseconds = 200;
    const QPointer<QWidget> shown = &window;
    window.show();
    QElapsedTimer waited;
    waited.start();
    while (shown && !window.windowHandle()->isExposed() && !waited.hasExpired(LongestWaitInMilliseconds)) {
        QApplication::processEvents(QEventLoop::ExcludeUserInputEvents |
                                    (OnlyPainting::IsOn() ? PaintingOnly : QEventLoop::AllEvents));
        QThread::msleep(1);
    }
    if (shown)
        window.repaint();
}

/// Keeps the user's hands off the modal dialog whose own work is going on, while the windows behind it stay alive.
/// Otherwise OK would end it before the answer is there, and its buttons would start the work again.
class DialogShield : public QObject {
public:
    DialogShield() : m_dialog(QApplication::activeModalWidget())
    {
        if (m_dialog)
            qApp->installEventFilter(this);
    }

    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        const bool byUser = event->spontaneous() && (event->isInputEvent() || event->type() == QEvent::Close);
        const auto* widget = byUser ? qobject_cast<QWidget*>(receiver) : nullptr;
        if (!widget || !m_dialog || widget->window() != m_dialog)
            return false;
        event->ignore();
        return true;
    }

private:
    QPointer<QWidget> m_dialog;
};

/// A busy or message window as any thread sees it. No call waits for the user-interface thread.
template <class Window>
class PostedDisplay : public ProgressDisplay {
public:
    struct Shared {
        /// User-interface thread only. Null once the window's owner has gone.
        QPointer<Window> window;
        std::atomic<bool> cancelled = false;
    };

    PostedDisplay(QObject& uiThread, std::function<Window*(const std::shared_ptr<Shared>&)> make) : m_uiThread(uiThread)
    {
        // Events are handled only for a caller that blocks them; a worker's later calls must not overtake this one.
        const bool blocksEvents = QThread::currentThread() == uiThread.thread();
        if (blocksEvents)
            m_shield.emplace();
        QMetaObject::invokeMethod(&m_uiThread, [shared = m_shared, make, blocksEvents] {
            shared->window = make(shared);
            blocksEvents ? ShowAtOnce(*shared->window) : shared->window->show();
        });
    }

    ~PostedDisplay() override
    {
        // Not deleted on the spot: this may be running inside one of its own events.
        Post([](Window& window) {
            window.hide();
            window.deleteLater();
        });
    }

    void SetPercent(int percent) override
    {
        Post([percent](Window& window) { window.SetPercent(percent); });
    }

    void SetText(const QString& text) override
    {
        Post([text](Window& window) { window.SetText(text); });
    }

    bool IsCancelled() override { return m_shared->cancelled; }

private:
    void Post(std::function<void(Window&)> action)
    {
        QMetaObject::invokeMethod(&m_uiThread, [shared = m_shared, action = std::move(action)] {
            if (shared->window)
                action(*shared->window);
        });
    }

    QObject& m_uiThread;
    std::shared_ptr<Shared> m_shared = std::make_shared<Shared>();
    std::optional<DialogShield> m_shield;
};

} // namespace

template <class Answer, class Ask>
Answer WindowPrompts::OnUiThread(Answer cancelled, Ask ask)
{
    if (QThread::currentThread() == m_uiThread.thread()) {
        const ArrowCursor arrow;
        const PaintedWaits::Interruption interruption;
        return ask();
    }
    const auto answer = std::make_shared<std::optional<Answer>>();
    PostToGuiThread(m_uiThread, [this, answer, cancelled, ask] {
        if (const std::lock_guard lock(m_mutex); m_stopped)
            return;
        Answer given = OnUiThread(cancelled, ask);
        const std::lock_guard lock(m_mutex);
        answer->emplace(std::move(given));
        m_answered.notify_all();
    });
    std::unique_lock lock(m_mutex);
    m_answered.wait(lock, [&] { return answer->has_value() || m_stopped; });
    return answer->value_or(cancelled);
}

void WindowPrompts::StopAnsweringWorkers()
{
    const std::lock_guard lock(m_mutex);
    m_stopped = true;
    m_answered.notify_all();
}

RequestResult WindowPrompts::Request(const RequestPrompt& prompt)
{
    return OnUiThread(REQ_CANCEL, [prompt] { return XReqDialog(prompt).Ask(); });
}

std::optional<int> WindowPrompts::Choose(const ChoicePrompt& prompt)
{
    return OnUiThread(std::optional<int>(), [prompt] {
        XSWDialog dialog(prompt);
        return dialog.DoModal() == IdOk ? std::optional(dialog.index) : std::nullopt;
    });
}

std::optional<QList<int>> WindowPrompts::ChooseRows(const RowsPrompt& prompt)
{
    return OnUiThread(std::optional<QList<int>>(), [prompt] {
        RowsDialog dialog(prompt);
        return dialog.DoModal() == IdOk ? std::optional(dialog.chosenRows) : std::nullopt;
    });
}

std::optional<QString> WindowPrompts::Input(const InputPrompt& prompt)
{
    return OnUiThread(std::optional<QString>(), [prompt] {
        XSIDialog dialog(prompt);
        return dialog.DoModal() == IdOk ? std::optional(dialog.enteredText) : std::nullopt;
    });
}

QStringList WindowPrompts::ChooseFiles(const FilePrompt& prompt)
{
    return OnUiThread(QStringList(), [prompt] { return RunFileDialog(prompt); });
}

std::optional<TimeRangePrompt> WindowPrompts::EditTimeRange(const TimeRangePrompt& prompt)
{
    return OnUiThread(std::optional<TimeRangePrompt>(), [prompt] {
        TimeRangePrompt edited = prompt;
        return RunTimeDialog(edited.from, edited.to, edited.options) ? std::optional(edited) : std::nullopt;
    });
}

std::unique_ptr<ProgressDisplay> WindowPrompts::OpenBusyWindow(const QString& caption, Flags<BusyFlag> flags)
{
    return std::make_unique<PostedDisplay<XBusyDialog>>(m_uiThread, [caption, flags](const auto& shared) {
        auto* window = new XBusyDialog(caption, flags);
        window->onCancel = [shared] { shared->cancelled = true; };
        return window;
    });
}

std::unique_ptr<ProgressDisplay> WindowPrompts::OpenMessageWindow(const MessageWindowPrompt& prompt)
{
    return std::make_unique<PostedDisplay<XMessageDialog>>(
        m_uiThread, [prompt](const auto&) { return new XMessageDialog(prompt); });
}

bool WindowPrompts::OpenWithDesktop(const QString& pathOrUrl)
{
    const QUrl url = QDir::isAbsolutePath(pathOrUrl) ? QUrl::fromLocalFile(pathOrUrl) : QUrl::fromUserInput(pathOrUrl);
    return OnUiThread(false, [url] { return QDesktopServices::openUrl(url); });
}

void WindowPrompts::Beep()
{
    QMetaObject::invokeMethod(&m_uiThread, &QApplication::beep);
}

Qt::KeyboardModifiers WindowPrompts::HeldModifiers()
{
    return OnUiThread(Qt::KeyboardModifiers(), [] { return QApplication::queryKeyboardModifiers(); });
}

PumpResult WindowPrompts::PumpEvents()
{
    PumpWatcher watcher;
    QApplication::processEvents();
    return watcher.result;
}

void WindowPrompts::PaintWindows(bool mayCancel)
{
    // Within a handler, Qt lets the events that waited behind its own wait on until another comes.
    QAbstractEventDispatcher::instance()->wakeUp();
    QApplication::processEvents(mayCancel ? PaintingOnly : PaintingOnly | QEventLoop::ExcludeUserInputEvents);
}

void WindowPrompts::RunIdleWork()
{
    TheCommandRegistry().UpdateToolBarStates();
}

void WindowPrompts::SetWaitCursor(bool on)
{
    if (on)
        QApplication::setOverrideCursor(Qt::WaitCursor);
    else
        QApplication::restoreOverrideCursor();
}
