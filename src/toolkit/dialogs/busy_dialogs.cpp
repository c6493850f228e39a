#include "toolkit/dialogs/busy_dialogs.h"

#include "toolkit/controls/busy_animation.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/dialogs/request_dialog.h"
#include "toolkit/dialogs/texts.h"

#include <QProgressBar>

namespace {

constexpr int BusyWidth = 570;
constexpr int MessageWidth = 730;
constexpr int MessageHeight = 72;
constexpr int PictureSize = 32;
constexpr int FullPercent = 100;
constexpr int IdPicture = 2650;
constexpr int IdAnimation = 3589;

} // namespace

XBusyDialog::XBusyDialog(const QString& caption, Flags<BusyFlag> flags)
    : XDialog(caption, nullptr, DialogButtons::None), m_progress(new QProgressBar)
{
    centreOnMonitor = true;
    SetInitialSize(BusyWidth);
    if (flags.Has(BusyFlag::Modal))
        setWindowModality(Qt::ApplicationModal);
    m_progress->setRange(0, FullPercent);
    m_progress->setValue(0);
    Body().Add(IdProgress, m_progress).SetVisible(!flags.Has(BusyFlag::NoProgressBar));
    m_status = Body().Label({}, IdStatus);
    m_status->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // a long path must not widen the window
    if (!flags.Has(BusyFlag::NoCancel)) {
        AddButton(IdCancel, text::CancelButton, [this] { OnCancel(); });
        CentreButtons();
    }
}

void XBusyDialog::SetPercent(int percent)
{
    m_progress->setValue(std::clamp(percent, 0, FullPercent));
}

void XBusyDialog::SetText(const QString& status)
{
    SetControlTextNow(*m_status, status);
}

void XBusyDialog::OnCancel()
{
    m_cancelled = true;
    if (onCancel)
        onCancel();
}

XMessageDialog::XMessageDialog(const MessageWindowPrompt& prompt)
    : XDialog(prompt.caption, nullptr, DialogButtons::None)
{
    centreOnMonitor = true;
    setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);
    Form row = Body().Row();
    int width = MessageWidth;
    if (prompt.animation > 0) {
        const auto kind = static_cast<BusyAnimation::Kind>(prompt.animation);
        width += row.Add(IdAnimation, new BusyAnimation(kind))->width() - PictureSize;
    } else if (prompt.picture > 0) {
        row.Add(IdPicture, new QLabel)->setPixmap(PromptPicture(prompt.picture).pixmap(PictureSize));
    }
    m_text = row.Label(prompt.text, IdText);
    m_text->setWordWrap(true);
    m_text->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    SetInitialSize(width, MessageHeight);
}

void XMessageDialog::SetText(const QString& text)
{
    SetControlTextNow(*m_text, text);
}
