#pragma once

#include <QString>

// Login passwords are only ever compared, so they are stored as salted hashes. Older files hold the passwords
// themselves; those are accepted, and hashed when the file is next written. Any thread. Making or testing a hash is
// slow on purpose.

/// An empty password stays empty.
QString HashPassword(const QString& password);
/// With regard to case.
bool PasswordMatches(const QString& stored, const QString& typed);

/// The same for the password history, which disregards case.
QString HashHistoryPassword(const QString& password);
bool HistoryPasswordMatches(const QString& stored, const QString& typed);

bool IsPasswordHash(const QString& stored);
