#include "features/user_admin/ui/login/login_dialog.h"

#include "common/prompts.h"
#include "common/time/clock.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_records.h"
#include "engine/settings/users/users.h"
#include "features/user_admin/ui/users/texts.h"
#include "platform/process.h"
#include "platform/stop_signal.h"

#include <QApplication>
#include <QLineEdit>
#include <QMouseEvent>
#include <QTimer>

namespace {

constexpr char Caption[] = "ZELK Login";
constexpr int MaxPasswordLength = 50;
constexpr int PictureSize = 64;
constexpr int DialogWidth = 420;
constexpr std::chrono::seconds WatchPeriod{1};
constexpr double LockSeconds = 60;
constexpr double IdleSeconds = 30;
constexpr double LockedIdleSeconds = 120;
constexpr double SettleSeconds = 1;
constexpr double RecentSeconds = 10;

bool HasOption(LoginOption option)
{
    return Users()->settings.loginOptions.Has(option);
}

} // namespace

LoginDialog::LoginDialog() : XDialog(Caption), m_watchTimer(new QTimer(this))
{
    autoClose = false;
    SetHelpContext(text::TopicAdmin.id);
    SetInitialSize(DialogWidth);
    const auto isOpen = [this] { return !locked; };
    // The maintenance login has one in any case.
    const auto asksForId = [this] {
        const auto settings = Settings();
        return !HasOption(LoginOption::LOGIN_HIDE_USER_ID) ||
               (!settings->maintenance.loginName.isEmpty() &&
                SameName(m_name->currentText(), settings->maintenance.loginName));
    };

    Form row = Body().Row();
    row.Add(IdPicture, new XStatic)->setPixmap(NamedIcon("dialog-password").pixmap(PictureSize));
    Form fields = row.Column().EnabledIf(isOpen);
    m_name = fields.Combo(IdUserName, "User name:", {}, {});
    m_name->MakeEditable(false); // "Ann" must not become "Anne"
    m_userId = fields.Edit(IdUserId, "User ID:").MaxLength(MaxUserIdLength).VisibleIf(asksForId);
    m_password = fields.Password(IdPassword, "Password:").MaxLength(MaxPasswordLength);
    Body().Label(text::LoginTemporarilyDisabled, IdMessage).VisibleIf([this] { return locked; });
    OkButton().EnabledIf(isOpen);
    CancelButton().EnabledIf(isOpen);
    connect(m_watchTimer, &QTimer::timeout, this, &LoginDialog::Watch);
}

void LoginDialog::setVisible(bool visible)
{
    const bool opens = visible && !isVisible();
    if (opens) {
        Prepare();
        qApp->installEventFilter(this);
        m_watchTimer->start(WatchPeriod);
    } else if (!visible) {
        m_watchTimer->stop();
        qApp->removeEventFilter(this);
        m_password->clear();
    }
    XDialog::setVisible(visible);
    if (opens) {
        resize(width(), hasHeightForWidth() ? heightForWidth(width()) : sizeHint().height());
        m_firstFocus->setFocus();
        m_name->lineEdit()->selectAll();
    }
}

void LoginDialog::done(int result)
{
    // Closing a window that is out of sight would not end its event loop.
    if (std::exchange(m_hidden, false))
        QWidget::setVisible(true);
    XDialog::done(result);
}

void LoginDialog::OnOK()
{
    if (locked)
        return;
    ctrlHeld = IsControlKeyDown();
    userName = m_name->currentText();
    userIdText = m_userId->text();
    passwordText = m_password->text();
    EndDialog(IdOk);
}

void LoginDialog::OnCancel()
{
    if (!locked)
        EndDialog(IdCancel);
}

bool LoginDialog::eventFilter(QObject*, QEvent* event)
{
    NoteInput(*event);
    return false;
}

void LoginDialog::Prepare()
{
    setWindowTitle(QString(Caption) + (directoryLogin ? " (LDAP)" : ""));
    m_lastActivity = GetPerformanceSeconds();
    if (locked && !m_lockedSince)
        m_lockedSince = m_lastActivity;
    m_name->clear();
    m_userId->clear();
    m_firstFocus = m_name;

    if (!HasOption(LoginOption::LOGIN_HIDE_USER_NAMES)) {
        const QString lastLoginName = LastSettings()->lastLoginName;
        if (HasOption(LoginOption::LOGIN_LDAP))
            ProposeDirectoryNames(lastLoginName);
        else
            ProposeAdministrators(lastLoginName);
        const QString firstProposal = m_name->itemText(0);
        ProposeUsers(lastLoginName);
        m_name->model()->sort(0);
        m_name->setCurrentText(lastLoginName.isEmpty() ? firstProposal : lastLoginName);
    }
    if (HasOption(LoginOption::LOGIN_WINDOWS_USER))
        m_name->setCurrentText(platform::UserName());
}

void LoginDialog::ProposeDirectoryNames(const QString& lastLoginName)
{
    AddName(lastLoginName);
    const auto users = Users();
    for (const AdministratorSlot& slot : users->settings.administrators) {
        AddName(slot.ldapLogin);
        if (!slot.ldapLogin.isEmpty() && slot.ldapLogin == lastLoginName)
            ContinueWith(slot.userId);
    }
}

void LoginDialog::ProposeAdministrators(const QString& lastLoginName)
{
    const auto users = Users();
    for (int index = 0; index < AdministratorSlotCount; ++index) {
        const AdministratorSlot& slot = users->settings.administrators.at(index);
        const QString name = GetAdministratorLoginName(index);
        if (slot.password.isEmpty())
            continue;
        AddName(name);
        if (lastLoginName.isEmpty())
            return;
        if (m_firstFocus != m_userId)
            ContinueWith(SameName(name, lastLoginName) ? slot.userId : QString());
    }
}

void LoginDialog::ProposeUsers(const QString& lastLoginName)
{
    const auto users = Users();
    for (const UserInfo& user : users->users) {
        if (!user.flags.Has(UserFlag::USER_DEACTIVATED) && AddName(user.loginName) &&
            SameName(user.loginName, lastLoginName))
            ContinueWith(user.userId);
    }
}

bool LoginDialog::AddName(const QString& name)
{
    if (name.isEmpty() || m_name->findText(name, Qt::MatchFixedString) >= 0)
        return false;
    m_name->addItem(name);
    return true;
}

/// The name is known, so typing starts in the next field that this person needs.
void LoginDialog::ContinueWith(const QString& userId)
{
    m_firstFocus = userId.isEmpty() || HasOption(LoginOption::LOGIN_HIDE_USER_ID) ? m_password : m_userId;
}

void LoginDialog::NoteInput(const QEvent& event)
{
    bool counts = event.type() == QEvent::KeyPress || event.type() == QEvent::Shortcut ||
                  event.type() == QEvent::MouseButtonPress;
    if (event.type() == QEvent::MouseMove) {
        const QPoint moved = static_cast<const QMouseEvent&>(event).globalPosition().toPoint() - m_hiddenCursor;
        counts = moved.x() != 0 && moved.y() != 0;
    }
    if (counts && GetPerformanceSeconds() > m_hideUntil)
        m_lastActivity = GetPerformanceSeconds();
}

bool LoginDialog::WakeHiddenLogin()
{
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (auto* login = dynamic_cast<LoginDialog*>(window); login && login->m_hidden) {
            login->m_lastActivity = GetPerformanceSeconds();
            return true;
        }
    }
    return false;
}

void LoginDialog::Watch()
{
    const double now = GetPerformanceSeconds();
    if (locked && now - m_lockedSince.value_or(now) >= LockSeconds) {
        locked = false;
        m_lockedSince.reset();
        m_lastActivity = now; // whoever has waited would see it hide
        UpdateRules();
        m_firstFocus->setFocus();
    }
    const double idle = now - m_lastActivity;
    if (platform::IsStopRequested() || (m_hidden && idle < RecentSeconds))
        EndDialog(IdCancel);
    else if (!m_hidden && autoHide && Settings()->general.hideLogin &&
             idle > (locked ? LockedIdleSeconds : IdleSeconds))
        GetOutOfSight();
}

void LoginDialog::GetOutOfSight()
{
    m_hidden = true;
    m_hiddenCursor = QCursor::pos();
    m_hideUntil = GetPerformanceSeconds() + SettleSeconds;
    m_password->clear();
    QWidget::setVisible(false); // the dialog's own would end it
    if (parentWidget())
        parentWidget()->window()->raise();
}
