#include "workbench/dialogs/config_page.h"

#include "common/format.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/settings/program/settings.h"

ConfigPage::ConfigPage(const UiText& title, ConfigSheetOutcome& sheetOutcome, std::optional<int> helpTopic)
    : XPropertyPage(title), outcome(sheetOutcome)
{
    if (helpTopic)
        SetHelpContext(*helpTopic);
    // The first exchange, so that the fields after it are loaded from fresh copies.
    AddExchange([this] { TakeCopies(); }, {});
}

bool ConfigPage::OnKillActive()
{
    TakeCopies();
    m_audited = false;
    if (!SaveFields() || !OnValidate())
        return false;
    ChangeSettings([this](BaseConfigInfo& settings) {
        config.changedMark = config.changedMark || settings.changedMark;
        settings = config;
    });
    SetProgramFolders(folders);
    OnPublish();
    OnCommit();
    return true;
}

void ConfigPage::FollowCancel(const BaseConfigInfo& cancelled, const ProgramFolders& cancelledFolders)
{
    TakeCopies();
    before = cancelled;
    foldersBefore = cancelledFolders;
    OnPublish();
}

void ConfigPage::Audit(const QString& text)
{
    TheAuditTrail().LogProjectAction(AuditAction::SettingsModified, nullptr, {text});
    m_audited = true;
    CancelToClose();
}

bool ConfigPage::AuditChange(const UiText& format, const QString& now, const QString& old)
{
    if (now != old)
        Audit(Format(format, now, old));
    return now != old;
}

bool ConfigPage::AuditChange(const UiText& format, int now, int old)
{
    if (now != old)
        Audit(Format(format, now, old));
    return now != old;
}

bool ConfigPage::AuditSwitch(const UiText& format, bool now, bool old)
{
    return AuditChange(format, OnOffText(now), OnOffText(old));
}

void ConfigPage::AuditSwitchedText(const UiText& format, const SwitchedText& now, const SwitchedText& old)
{
    if (now != old)
        Audit(Format(format, OnOffText(now.first), now.second, OnOffText(old.first), old.second));
}

void ConfigPage::SetChangedMark()
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.changedMark = true; });
}

void ConfigPage::NoteCommitted()
{
    SetChangedMark();
    CancelToClose();
}

void ConfigPage::TakeCopies()
{
    config = before = *Settings();
    folders = foldersBefore = GetProgramFolders();
}
