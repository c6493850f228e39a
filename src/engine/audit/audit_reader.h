#pragma once

// Reads the audit files back for the audit trail's window and printout. Any thread.

#include "common/busy.h"
#include "engine/audit/audit_record.h"

#include <QStringList>

#include <optional>
#include <vector>

struct AuditQuery {
    QString folder;
    TimeValue from = 0;
    TimeValue to = 0;
    QString projectFilter = {}; ///< A wildcard pattern; empty takes every record.
    QString extension = "at";   ///< "pnat" for files fetched from the central server.
};

/// "2026_03.at" for a time in March 2026.
QString AuditFileName(TimeValue time);

/// The records of a time range, in file order. A modified record of one of its months is always among them, since its
/// time and project cannot be trusted. Nothing when the folder or one of the files cannot be read. A year may have
/// millions of records.
std::optional<std::vector<AuditRecord>> ReadAuditTrail(const AuditQuery& query, const WorkReport& report = {});

/// Two rows for each record: time, user, computer (if asked for), action and project; then the special information
/// and the comment.
struct AuditTable {
    std::vector<int> columnWidths; ///< In characters.
    std::vector<QStringList> rows;
};
AuditTable MakeAuditTable(const std::vector<AuditRecord>& records, bool withComputer);
