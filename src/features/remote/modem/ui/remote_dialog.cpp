#include "features/remote/modem/ui/remote_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/users/user_access.h"
#include "features/remote/modem/texts.h"
#include "toolkit/controls/busy_animation.h"
#include "toolkit/dialogs/texts.h"
#include "workbench/texts.h"

#include <QScopedValueRollback>

namespace {

constexpr int LongestEntryText = 80;
constexpr int BookWidth = 460;
constexpr int SetupWidth = 420;
constexpr int StatusWidth = 340;
constexpr int StatusLines = 2;

const Text& StatusText(CallState state)
{
    switch (state) {
    case CallState::DialTone:
        return text::CallDialTone;
    case CallState::Dialing:
        return text::CallDialing;
    case CallState::Proceeding:
        return text::Connecting;
    case CallState::Connected:
        return text::CallConnected;
    case CallState::Busy:
        return text::CallBusy;
    case CallState::Disconnected:
        return text::CallWasDisconnected;
    case CallState::Failed:
        break;
    }
    return text::CallCannotStart;
}

/// Shown while a call is set up. It ends with OK when that is connected.
class RemoteStatusDialog : public XDialog {
public:
    RemoteStatusDialog() : XDialog("Remote status", nullptr, DialogButtons::None)
    {
        SetInitialSize(StatusWidth);
        Body().Add(RemoteDialog::IdAnimation, new BusyAnimation(BusyAnimation::Kind::Transfer));
        m_status = Body().Label("Initializing...", RemoteDialog::IdStatus);
        m_status->setMinimumHeight(StatusLines * fontMetrics().lineSpacing());
        AddButton(
            IdCancel, text::CancelButton, [this] { OnCancel(); }, ButtonPlace::Main);
    }

    void SetStatus(CallState state)
    {
        m_status->setText(LoadResourceText(StatusText(state)));
        if (state == CallState::Connected)
            EndDialog(IdOk);
    }

private:
    void OnOK() override {}

    Field<XStatic> m_status;
};

class DialogRemoteSetup : public XDialog {
public:
    DialogRemoteSetup(ConnectInfo& entry, const std::vector<TAPILineInfo>& lines)
        : XDialog("Destination setup"), m_entry(entry)
    {
        for (const TAPILineInfo& line : lines) {
            if (line.name.compare(entry.lineName, Qt::CaseInsensitive) == 0)
                m_line = static_cast<int>(m_lineNames.size());
            m_lineNames += line.name;
        }
        SetInitialSize(SetupWidth);
        Body().Edit(RemoteDialog::IdDestination, "Destination name:", entry.destination).MaxLength(LongestEntryText);
        Body().Choice(RemoteDialog::IdLine, "Device for remote connection:", m_line, m_lineNames);
        Body().Edit(RemoteDialog::IdNumber, "Phone number:", entry.phoneNumber).MaxLength(LongestEntryText);
    }

private:
    bool OnValidate() override
    {
        m_entry.lineName = m_lineNames.value(m_line);
        return true;
    }

    ConnectInfo& m_entry;
    QStringList m_lineNames;
    int m_line = 0;
};

} // namespace

RemoteDialog::RemoteDialog(RemoteControl& control)
    : XDialog("Remote control", nullptr, DialogButtons::OkCancelHelp), m_control(control)
{
    SetHelpContext(text::RemoteConnectionTopic.id);
    SetInitialSize(BookWidth);
    Form book = Body().Row();
    m_list = book.Column().List(IdList, {});
    AddEntryButtons(book.Column());
    m_destination = Body().Display(IdDestination, "Destination:");
    m_line = Body().Display(IdLine, "Remote device:");
    m_number = Body().Display(IdNumber, "Phone number:");
    m_status = Body().Display(IdStatus, "Line status:");
    connect(&*m_list, &QListWidget::currentRowChanged, this, [this] { ShowSelected(); });
    Fill(0);
}

void RemoteDialog::AddEntryButtons(Form buttons)
{
    const bool mayCall = CheckUserRight(Right::RemoteConnect);
    const bool mayEdit = CheckUserRight(Right::RemoteConfiguration);
    const auto isIdle = [this] { return Selected() && !Selected()->connected; };
    const auto add = [&](int id, const char* caption, void (RemoteDialog::*handler)(), std::function<bool()> enabled) {
        buttons.Button(id, caption, std::bind_front(handler, this)).EnabledIf(std::move(enabled));
    };
    add(IdConnect, "Connect", &RemoteDialog::OnConnect, [=] { return mayCall && isIdle(); });
    add(IdDisconnect, "Disconnect", &RemoteDialog::OnDisconnect,
        [=, this] { return mayCall && Selected() && !isIdle(); });
    add(IdNew, "New entry", &RemoteDialog::OnNewEntry, [=] { return mayEdit; });
    add(IdDelete, "Delete entry", &RemoteDialog::OnDeleteEntry, [=] { return mayEdit && isIdle(); });
    add(IdChange, "Change settings", &RemoteDialog::OnChangeDest, [=, this] { return mayEdit && Selected(); });
    buttons.Stretch();
}

void RemoteDialog::OnOK()
{
    if (m_control.SavePhoneBook())
        TheAuditTrail().LogProjectAction(AuditAction::PhoneBookChanged, nullptr);
    else
        ShowMessage(Format("%s\n%s", text::OperationFailed, GetProgramPath(ProgramPath::ConnectionSettings)),
                    PromptIcon::Error);
    EndDialog(IdOk);
}

void RemoteDialog::OnCancel()
{
    if (m_control.AnyConnectionActive())
        return;
    m_control.ForgetPhoneBook();
    EndDialog(IdCancel);
}

void RemoteDialog::OnConnect()
{
    const int entry = m_list->currentRow();
    if (!m_control.StartCall(entry))
        return;
    RemoteStatusDialog status;
    const QScopedValueRollback<std::function<void(CallState)>> listening(
        m_control.onSetUp, [&status](CallState state) { status.SetStatus(state); });
    if (status.DoModal() != IdOk) {
        const WaitCursor wait;
        m_control.DropCall(entry);
    }
    Refresh();
    TheAuditTrail().LogProjectAction(AuditAction::ModemConnected, nullptr, {Selected()->destination});
}

void RemoteDialog::OnDisconnect()
{
    const WaitCursor wait;
    m_control.DropCall(m_list->currentRow());
    Refresh();
    TheAuditTrail().LogProjectAction(AuditAction::ModemDisconnected, nullptr, {Selected()->destination});
}

void RemoteDialog::OnNewEntry()
{
    m_control.phoneBook.push_back({"New", m_control.Lines().front().name, {}});
    Fill(m_list->count());
    OnChangeDest();
}

void RemoteDialog::OnDeleteEntry()
{
    m_control.phoneBook.erase(m_control.phoneBook.begin() + m_list->currentRow());
    Refresh();
}

void RemoteDialog::OnChangeDest()
{
    if (!Guarded("RemoteDialog::OnChangeDest", [this] { DialogRemoteSetup(*Selected(), m_control.Lines()).DoModal(); }))
        ServiceMessage(text::OperationFailed);
    Refresh();
}

void RemoteDialog::Fill(int selected)
{
    m_list->clear();
    for (const ConnectInfo& entry : m_control.phoneBook)
        m_list->addItem(Format("%s %s", entry.connected ? "=>" : "  ", entry.destination));
    m_list->setCurrentRow(std::min(selected, m_list->count() - 1));
    ShowSelected();
}

void RemoteDialog::ShowSelected()
{
    const ConnectInfo none;
    const ConnectInfo& entry = Selected() ? *Selected() : none;
    m_destination->setText(entry.destination);
    m_line->setText(entry.lineName);
    m_number->setText(entry.phoneNumber);
    m_status->setText(LoadResourceText(entry.connected ? text::CallConnected : text::CallNotConnected));
    UpdateRules();
    CancelButton()->setEnabled(!m_control.AnyConnectionActive());
}

ConnectInfo* RemoteDialog::Selected() const
{
    const int row = m_list->currentRow();
    return row >= 0 && row < std::ssize(m_control.phoneBook) ? &m_control.phoneBook[row] : nullptr;
}

void OpenConnectionDialog(RemoteControl& control)
{
    if (!control.InitLines())
        return;
    if (control.Lines().empty()) {
        ServiceMessage(text::ModemNeeded);
    } else {
        control.LoadPhoneBook();
        RemoteDialog dialog(control);
        const QScopedValueRollback<std::function<void()>> listening(control.onHungUp, [&dialog] { dialog.Refresh(); });
        dialog.DoModal();
    }
    control.ShutDownLines();
}
