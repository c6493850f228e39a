#pragma once

#include "common/system/program_folders.h"
#include "engine/settings/program/base_config_info.h"
#include "toolkit/dialogs/x_property_sheet.h"

/// What the pages tell the sheet's opener.
struct ConfigSheetOutcome {
    /// The settings are saved and put into effect however the sheet ends.
    bool applyOnClose = false;
    /// Somebody has to log in anew afterwards.
    bool administrationChanged = false;
};

/// A page of the program settings. Bind its fields to `config` and `folders`, which are copies of the settings in
/// effect, taken anew whenever the page is entered or left. Leaving the page stores the fields in them, asks
/// OnValidate, publishes them and calls OnPublish and OnCommit. A refused page changes nothing, and neither does one
/// that was never shown. A dialog of the page that commits at once uses ChangeSettings and NoteCommitted. GUI thread
/// only.
class ConfigPage : public XPropertyPage {
public:
    ConfigPage(const UiText& title, ConfigSheetOutcome& sheetOutcome, std::optional<int> helpTopic = {});

    /// Cancel has put the settings back, to those in effect now.
    void FollowCancel(const BaseConfigInfo& cancelled, const ProgramFolders& cancelledFolders);

protected:
    /// Checks across fields, on the copies, which it may also correct. False keeps the page active: see Refuse.
    virtual bool OnValidate() { return true; }
    /// The copies are in effect now: compare them with `before` and `foldersBefore`, and have servers and windows
    /// follow at once. Also called when Cancel has put the settings back.
    virtual void OnPublish() {}
    /// The same after OnPublish, for a change by the user only: audit it, and do what cannot be cancelled afterwards.
    virtual void OnCommit() {}
    bool OnKillActive() final;

    /// Writes a record "ZELK settings modified", after which the sheet can no longer be cancelled.
    void Audit(const QString& text);
    /// Audits a value that has changed, with a format that takes the new and the old one. True if it had.
    bool AuditChange(const UiText& format, const QString& now, const QString& old);
    bool AuditChange(const UiText& format, int now, int old);
    /// The same for a switch, as "On" or "Off".
    bool AuditSwitch(const UiText& format, bool now, bool old);
    /// The same for a switch with a text; the format takes the new pair and then the old one.
    using SwitchedText = std::pair<bool, QString>;
    void AuditSwitchedText(const UiText& format, const SwitchedText& now, const SwitchedText& old);
    /// Whether the commit in progress has written a record.
    bool HasAudited() const { return m_audited; }

    /// A change that the service on this computer must learn of.
    static void SetChangedMark();
    /// SetChangedMark and CancelToClose.
    void NoteCommitted();

    BaseConfigInfo config;
    ProgramFolders folders;
    /// As they were when the commit began.
    BaseConfigInfo before;
    ProgramFolders foldersBefore;
    ConfigSheetOutcome& outcome;

private:
    void TakeCopies();

    bool m_audited = false;
};
