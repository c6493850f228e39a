#pragma once

#include "engine/audit/audit_record.h"

#include <QStringList>

#include <atomic>
#include <deque>
#include <mutex>
#include <vector>

class CProject;

/// Records who did what and when, in monthly files that the save manager writes. Any thread.
///
///     TheAuditTrail().LogProjectAction(AuditAction::DeviceAdded, nullptr, {name});
///     TheAuditTrail().LogProjectAction(AuditAction::ProjectClosed, &project, {.user = user, .userId = id});
class AuditTrailManager {
public:
    /// Records are made only while the trail is active, which it is once user administration is.
    void SetActive(bool active) { m_active = active; }
    bool IsActive() const { return m_active; }
    /// Creates the folder when it is missing. Until one is set, records are kept in memory only.
    void SetFolder(const QString& folder);
    QString Folder() const;
    /// The list of archived files that the central server has not got yet.
    QString PendingTransferFile() const;

    /// Whether the trail is active and the project's data are archived before they are deleted. Opened batch files take
    /// no part.
    bool AcceptsProject(const CProject& project) const;
    /// Whether this month's file can be appended to; tells the user when it cannot.
    bool CheckAppend() const;

    void LogAction(AuditAction action, const QString& projectText = {}, const AuditTexts& texts = {});
    /// Names the project, which may be null, by its path and GUID.
    void LogProjectAction(AuditAction action, const CProject* project, const AuditTexts& texts = {});
    /// One record for each line of what was done, with the same other texts.
    void LogProjectActions(AuditAction action, const CProject& project, const QStringList& lines,
                           const AuditTexts& texts);
    /// The same. Where the settings demand a comment and `comment` is empty, the user is asked for one first. Pass the
    /// same variable for all records of one change.
    void LogProjectChange(AuditAction action, const CProject& project, const QStringList& lines, QString& comment);
    /// A changed device setting: the device's name, the description and any detail.
    void LogDeviceAction(int deviceIndex, const QString& description, const QString& detail = {});

    /// Keeps a copy of a setup file in the audit folder, named for the device and the time, and records that.
    /// False when the copy failed, which the record then says.
    bool ArchiveDeviceFile(int deviceIndex, const QString& path, bool dropExtension, const QString& comment = {},
                           AuditAction action = AuditAction::SetupSent);

    /// Between these two, the calling thread's records are kept in memory only. The calls nest.
    void DisableFileLogging();
    void EnableFileLogging();

    /// The latest records of this run, oldest first.
    std::vector<AuditRecord> RecentRecords() const;

private:
    void Add(AuditRecord record, const QStringList& lines);
    void Remember(const AuditRecord& record);

    std::atomic<bool> m_active = false;
    mutable std::mutex m_mutex;
    QString m_folder;
    std::deque<AuditRecord> m_recent;
};

AuditTrailManager& TheAuditTrail();

/// The path by which records name the project. An opened batch has a temporary project file, and so has the view of a
/// server's project.
QString AuditedPath(const CProject& project);
