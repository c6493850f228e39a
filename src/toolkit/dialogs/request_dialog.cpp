#include "toolkit/dialogs/request_dialog.h"

#include "common/format.h"
#include "common/preset_buttons.h"
#include "common/prompt_pictures.h"
#include "common/system/gui_call.h"
#include "common/time/clock.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/dialogs/texts.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_context.h"

#include <QHBoxLayout>
#include <QScrollArea>
#include <QTimer>

namespace {

constexpr int StandardWidth = 590;
constexpr int ButtonWidth = 110;
constexpr int PictureSize = 32;
constexpr int IdPicture = 4360;
constexpr int LinesWithoutScrolling = 30;
constexpr std::chrono::milliseconds CountDownPeriod{500};

int LongestLine(const QString& text)
{
    constexpr int ExtraPerTab = 6;
    qsizetype longest = 0;
    for (const QString& line : text.split('\n'))
        longest = std::max(longest, line.size() + ExtraPerTab * line.count('\t'));
    return static_cast<int>(longest);
}

/// Narrow for a short note, wider for long lines.
int BoxWidth(const RequestPrompt& prompt)
{
    constexpr int ShortLine = 24, LongLine = 50, VeryLongLine = 70;
    constexpr int ShortNoteWidth = StandardWidth - 280, ShortChoiceWidth = StandardWidth - 200;
    constexpr int NoteWidth = StandardWidth - 80, LongLineWidth = StandardWidth + 80;
    constexpr int WidthPerCharacter = 10, LargestWidth = StandardWidth + 500;

    const int length = LongestLine(prompt.text);
    if (length > VeryLongLine)
        return std::min(StandardWidth + WidthPerCharacter * (length - VeryLongLine), LargestWidth);
    if (length > LongLine)
        return LongLineWidth;
    if (!prompt.options.style.Has(RequestStyle::NoCancel) || !prompt.buttons.value(2).isEmpty())
        return StandardWidth;
    if (length >= ShortLine)
        return NoteWidth;
    return prompt.buttons.value(1).isEmpty() ? ShortNoteWidth : ShortChoiceWidth;
}

/// So that the buttons of a very long message stay on the screen.
QWidget* InScrollArea(QLabel* label)
{
    auto* area = new QScrollArea;
    area->setWidget(label);
    label->setAutoFillBackground(false);
    area->viewport()->setAutoFillBackground(false);
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    area->setMinimumHeight(LinesWithoutScrolling * label->fontMetrics().lineSpacing());
    return area;
}

} // namespace

XReqDialog::XReqDialog(const RequestPrompt& prompt, QWidget* parent)
    : XDialog(prompt.caption, parent, DialogButtons::None), m_prompt(prompt)
{
    SetInitialSize(BoxWidth(prompt));
    AddMessage();
    AddAnswerButtons();
}

RequestResult XReqDialog::Ask()
{
    m_modal = true;
    DoModal();
    switch (pressedButton) {
    case Pressed::First:
        return REQ_YES;
    case Pressed::Second:
        return m_prompt.buttons.size() > 2 ? REQ_ALTERNATIVE : REQ_NO;
    case Pressed::Third:
        return REQ_NO;
    default:
        return REQ_CANCEL;
    }
}

void XReqDialog::SetMessageText(const QString& text)
{
    SetControlTextNow(*m_message, text);
}

void XReqDialog::OnInitDialog()
{
    centreOnMonitor = m_modal;
    if (m_prompt.options.autoCloseSeconds <= 0)
        return;
    m_countDown = Body().Label({}, IdCountDown);
    m_countDown->setAlignment(Qt::AlignCenter);
    m_startTime = GetPerformanceSeconds();
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, &XReqDialog::CountDown);
    connect(this, &QDialog::finished, timer, &QTimer::stop);
    timer->start(CountDownPeriod);
}

void XReqDialog::OnCancel()
{
    OnPressed(Pressed::Cancel);
}

void XReqDialog::AddMessage()
{
    auto* frame = new QFrame;
    frame->setFrameStyle(int{QFrame::Panel} | QFrame::Sunken);
    frame->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    auto* layout = new QHBoxLayout(frame);
    if (m_prompt.options.icon != PromptIcon::None) {
        auto* picture = new QLabel;
        SetControlId(*picture, IdPicture);
        picture->setPixmap(PromptPicture(static_cast<int>(m_prompt.options.icon)).pixmap(PictureSize));
        layout->addWidget(picture, 0, Qt::AlignTop);
    }

    m_message = new XStatic(m_prompt.text);
    SetControlId(*m_message, IdMessage);
    m_message->setFont(BoldFont());
    m_message->setWordWrap(true);
    m_message->setMinimumHeight(PictureSize);
    m_message->setAlignment(Qt::AlignVCenter |
                            (m_prompt.options.style.Has(RequestStyle::LeftAligned) ? Qt::AlignLeft : Qt::AlignHCenter));
    layout->addWidget(m_prompt.text.count('\n') > LinesWithoutScrolling ? InScrollArea(m_message) : m_message, 1);
    Body().Add(NoId, frame);
}

void XReqDialog::AddAnswerButtons()
{
    const bool noCancel = m_prompt.options.style.Has(RequestStyle::NoCancel);
    const QString second = m_prompt.buttons.value(1);
    const QString third = m_prompt.buttons.value(2);
    std::vector<XButton*> buttons;
    const auto add = [&](int id, const QString& caption, Pressed button, ButtonPlace place) {
        if (caption.isEmpty())
            return;
        XButton* added = AddButton(
            id, caption, [this, button] { OnPressed(button); }, place);
        added->setMinimumWidth(std::max(ButtonWidth, added->sizeHint().width()));
        buttons.push_back(added);
    };
    add(IdFirst, m_prompt.buttons.value(0), Pressed::First, ButtonPlace::Left);
    add(IdSecond, second, Pressed::Second, noCancel && third.isEmpty() ? ButtonPlace::Main : ButtonPlace::Left);
    add(IdThird, third, Pressed::Third, ButtonPlace::Left);
    if (!noCancel) {
        add(IdCancel, "&Cancel", Pressed::Cancel, ButtonPlace::Main);
        ReplaceDialogItemText(*this, IdCancel, text::RequestCancelButton);
    } else if (second.isEmpty() && third.isEmpty()) {
        CentreButtons();
    }
    const Flags<RequestStyle> style = m_prompt.options.style;
    const std::size_t preset = style.Has(ThirdButtonPreset) ? 2 : style.Has(SecondButtonPreset) ? 1 : 0;
    if (!buttons.empty())
        buttons[preset < buttons.size() ? preset : 0]->setFocus();
}

void XReqDialog::OnPressed(Pressed button)
{
    pressedButton = button;
    if (m_modal)
        EndDialog(button == Pressed::Cancel ? IdCancel : IdOk);
    else if (buttonCallback) // queued, as the box must outlast the click
        PostToGuiThread(*this, buttonCallback);
}

void XReqDialog::CountDown()
{
    const int remaining = m_prompt.options.autoCloseSeconds - static_cast<int>(GetPerformanceSeconds() - m_startTime);
    if (remaining <= 0)
        OnPressed(Pressed::First);
    else
        m_countDown->setText(Format(text::ContinuesInSeconds, remaining));
}

std::unique_ptr<XReqDialog> CreateRequestWindow(RequestPrompt prompt, std::function<void()> buttonCallback,
                                                QWidget* parent)
{
    prompt.options.icon = PromptIcon::None;
    prompt.options.autoCloseSeconds = 0;
    auto window = std::make_unique<XReqDialog>(prompt, parent ? parent : TheToolkitContext().mainFrame.data());
    window->buttonCallback = std::move(buttonCallback);
    window->show();
    return window;
}

QIcon PromptPicture(int number)
{
    if (number == DevicePromptPicture)
        return NamedIcon("instrument-meter");
    switch (static_cast<PromptIcon>(number)) {
    case PromptIcon::Warning:
        return LoadIcon(Icon::Warning);
    case PromptIcon::Question:
        return LoadIcon(Icon::Question);
    case PromptIcon::Error:
        return LoadIcon(Icon::Error);
    default:
        return LoadIcon(Icon::Information);
    }
}
