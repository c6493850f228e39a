#pragma once

#include "engine/audit/audit_trail.h"

#include <QStringList>

/// The texts of this run's audit records of one action, oldest first.
inline QStringList AuditLines(AuditAction action)
{
    QStringList lines;
    for (const AuditRecord& record : TheAuditTrail().RecentRecords()) {
        if (record.action == action)
            lines.append(record.texts.text);
    }
    return lines;
}
