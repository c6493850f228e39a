#include "app/core/input_filter.h"

#include "app/core/main_window.h"
#include "common/connector.h"
#include "common/strings/number_lists.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/users.h"
#include "platform/code_page.h"
#include "toolkit/menus/command_ids.h"

#include <QApplication>
#include <QKeyEvent>

#include <algorithm>
#include <utility>

namespace {

constexpr int JitterPixels = 2;
constexpr quint64 LongestReaderPause = 3000; // milliseconds

struct Shortcut {
    Qt::Key key;
    CommandId command;
};
constexpr Shortcut ControlShortcuts[] = {{Qt::Key_D, Cmd::DeviceConfiguration},
                                         {Qt::Key_K, Cmd::ProjectConfiguration},
                                         {Qt::Key_N, Cmd::NewProject},
                                         {Qt::Key_O, Cmd::OpenProject}};

bool IsListed(const QString& codes, QChar character)
{
    const auto code = static_cast<unsigned char>(ToCodePage(QString(character)).front());
    return std::ranges::count(ParseUIntList(codes), code) > 0;
}

bool IsFromUser(const QEvent& event)
{
    switch (event.type()) {
    case QEvent::Shortcut:
    case QEvent::DragEnter:
    case QEvent::Drop:
        return true;
    case QEvent::Close:
        return event.spontaneous();
    default:
        return event.isInputEvent();
    }
}

/// Every right is granted while nobody is logged in, so the user reaches nothing then but the modal dialog on top.
/// There is none during parts of the start, or while the login dialog is out of sight.
bool IsKeptOut(const QEvent& event)
{
    return IsFromUser(event) && !QApplication::activeModalWidget() && IsLoginRequired();
}

bool Trigger(int command)
{
    if (QApplication::activeModalWidget())
        return false;
    Connected<MainWindow>().TriggerCommand(command);
    return true;
}

} // namespace

InputFilter::InputFilter()
{
    qApp->installEventFilter(this);
}

bool InputFilter::eventFilter(QObject* watched, QEvent* event)
{
    if (IsKeptOut(*event)) {
        event->ignore();
        return true;
    }
    // Input passes the window once, and then any number of widgets.
    if (!watched->isWindowType())
        return false;
    switch (event->type()) {
    case QEvent::MouseMove: {
        const QPoint position = static_cast<QMouseEvent*>(event)->globalPosition().toPoint();
        const QPoint moved = position - m_lastMousePosition;
        if (std::max(std::abs(moved.x()), std::abs(moved.y())) <= JitterPixels)
            return false;
        m_lastMousePosition = position;
        break;
    }
    case QEvent::MouseButtonPress:
    case QEvent::Wheel:
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
        break;
    default:
        return false;
    }
    Connected<LoginControl>().NoteUserActivity();
    return event->type() == QEvent::KeyPress && OnKeyPress(*static_cast<QKeyEvent*>(event));
}

bool InputFilter::OnKeyPress(const QKeyEvent& key)
{
    if (CollectBarcode(key))
        return true;
    if (key.modifiers() == (Qt::ControlModifier | Qt::ShiftModifier) && HasFullAccess() && !key.isAutoRepeat()) {
        if (key.key() == Qt::Key_I)
            return Trigger(Cmd::SystemInformation);
        if (key.key() == Qt::Key_M)
            ChangeStartupSettings([](StartupSettings& settings) { settings.masterControl = !settings.masterControl; });
    }
    if (key.modifiers() != Qt::ControlModifier || IsLoginRequired())
        return false;
    for (const Shortcut& shortcut : ControlShortcuts) {
        if (key.key() == shortcut.key)
            return Trigger(shortcut.command);
    }
    return false;
}

bool InputFilter::CollectBarcode(const QKeyEvent& key)
{
    const QString typed = key.text();
    const BarcodeSettings barcode = Settings()->barcode;
    // A code whose end never came must not swallow all that is typed from then on.
    if (key.timestamp() - std::exchange(m_lastKeyTime, key.timestamp()) > LongestReaderPause)
        m_barcode.clear();
    if (typed.isEmpty() || barcode.prefixCodes.isEmpty() || barcode.suffixCodes.isEmpty())
        return false;
    if (m_barcode.isEmpty() && !IsListed(barcode.prefixCodes, typed.front()))
        return false;
    m_barcode += typed;
    if (IsListed(barcode.suffixCodes, typed.back())) {
        PostCommand({.code = MF_CMD_START_SCRIPT,
                     .text1 = barcode.script,
                     .text2 = std::exchange(m_barcode, {}),
                     .value = static_cast<int>(RequestedScript)});
    }
    return true;
}
