#pragma once

#include "common/connector.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/dialogs/window_prompts.h"

#include <QObject>
#include <QPointer>
#include <QStringList>
#include <QTimer>

#include <deque>
#include <functional>
#include <stdexcept>
#include <vector>

/// Plays the user for modal dialogs. Queue one step for each dialog, in the order in which they open, then run the
/// code that opens them:
///
///     DialogDriver user;
///     user.OnDialog([](QWidget& dialog) { Type(dialog, IdDelay, "0"); Click(dialog, IdOk); Click(dialog, IdCancel); })
///         .OnMessage("Please enter an integer between 1 and 9.");
///     EXPECT_EQ(dialog.DoModal(), IdCancel);
///
/// The test fails, and never hangs, if a dialog has no step, a step has no dialog or a step leaves its dialog open.
/// While it lives, ShowMessage and the other prompts open their real windows.
class DialogDriver {
public:
    using Step = std::function<void(QWidget& dialog)>;

    DialogDriver();
    ~DialogDriver();

    DialogDriver& OnDialog(Step step);
    /// A message or request box whose text contains `expected`; presses the button.
    DialogDriver& OnMessage(const QString& expected, int buttonId = IdOk);

private:
    void Poll();
    void Serve(QWidget& dialog);

    WindowPrompts m_prompts;
    Connection<Prompts> m_connection{m_prompts};
    std::deque<Step> m_steps;
    std::vector<QPointer<QWidget>> m_served;
    QTimer m_timer;
};

/// The control with that id; throws, and so fails the test, if there is none of that type.
template <class Type = QWidget>
Type& Control(const QWidget& window, int id)
{
    if (Type* control = FindControl<Type>(window, id))
        return *control;
    throw std::runtime_error("no control " + std::to_string(id) + " of the expected type");
}

/// Clicks a button, check box or radio button, which must be visible and enabled.
void Click(QWidget& window, int id);
/// Replaces the text of an edit field, spin box or editable combo box by typing.
void Type(QWidget& window, int id, const QString& text);
/// Selects the entry of a drop-down list or list box, as the user does.
void Choose(QWidget& window, int id, const QString& entry);
/// Sends the key to the window's focus widget.
void Press(QWidget& window, Qt::Key key, Qt::KeyboardModifiers modifiers = {});
/// What a label, button, field or combo box shows.
QString TextOf(const QWidget& window, int id);
/// Lets every running timer of the window and its children fire once, now.
void FireTimers(QObject& window);
