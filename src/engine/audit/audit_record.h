#pragma once

#include "common/time/time_value.h"
#include "engine/audit/audit_action.h"

#include <QByteArray>
#include <QString>
#include <QUuid>

#include <vector>

/// The texts that go with an audit action, in the order in which callers may list them.
struct AuditTexts {
    QString text = {}; ///< What exactly was done: shown as the record's special information.
    QString comment = {};
    QString user = {};     ///< Empty for the logged-in user.
    QString userId = {};   ///< Empty, together with `user`, for the logged-in user's.
    QString computer = {}; ///< Empty for this one.

    bool operator==(const AuditTexts&) const = default;
};

/// One entry of the audit trail.
struct AuditRecord {
    TimeValue time = 0;
    AuditAction action = AuditAction::Login;
    QString project; ///< Usually its file path; empty for none.
    QUuid projectGuid;
    AuditTexts texts;
    bool modified = false; ///< Set by the reader: the stored bytes are not those that were written.
};

/// The lines that stand for a record in an audit file. Every line ends in a comma, its CRC-16 as four hexadecimal
/// digits and CR LF; texts are scrambled:
///
///     <STX>time,action,flags,user,user ID,project[<TAB>GUID]
///     special information         (flags bit 0)
///     computer                    (flags bit 1)
///     comment                     (flags bit 2)
QByteArray EncodeAuditRecord(const AuditRecord& record);

/// The records in the contents of an audit file. Damaged ones are marked and keep what can still be read; bytes that
/// belong to no record give a marked record of their own.
std::vector<AuditRecord> DecodeAuditRecords(const QByteArray& contents);
