#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <functional>
#include <memory>

/// The box behind ShowMessage, AskQuestion and ShowRequestDialog: a message, a picture, up to three buttons, Cancel and
/// an optional count-down.
class XReqDialog : public XDialog {
public:
    enum class Pressed {
        Nothing = 0,
        First = 1,
        Second = 2,
        Third = 3,
        Cancel = 4
    };

    static constexpr int IdFirst = IdOk;
    static constexpr int IdSecond = 2593;
    static constexpr int IdThird = 2590;
    static constexpr int IdMessage = 2591;
    static constexpr int IdCountDown = 3439;

    explicit XReqDialog(const RequestPrompt& prompt, QWidget* parent = nullptr);

    /// Runs the box modally.
    RequestResult Ask();

    void SetMessageText(const QString& text);

    /// The last button pressed; the owner of a request window may reset it.
    Pressed pressedButton = Pressed::Nothing;
    /// Called after each press while the box is not modal. It may delete the box.
    std::function<void()> buttonCallback;

protected:
    void OnInitDialog() override;
    void OnCancel() override;

private:
    void AddMessage();
    void AddAnswerButtons();
    void OnPressed(Pressed button);
    void CountDown();

    RequestPrompt m_prompt;
    XStatic* m_message = nullptr;
    XStatic* m_countDown = nullptr;
    double m_startTime = 0;
    bool m_modal = false;
};

/// Shows a box that stays open when its buttons are pressed, without picture and count-down. Destroy it to close it, at
/// the latest before its parent, which is the main frame by default.
std::unique_ptr<XReqDialog> CreateRequestWindow(RequestPrompt prompt, std::function<void()> buttonCallback = {},
                                                QWidget* parent = nullptr);

/// The picture with that number (see PromptIcon) for a message; for a number without one, the information sign.
QIcon PromptPicture(int number);
