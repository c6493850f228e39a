#pragma once

#include <QString>

/// A connection string or URL fit for a report or the audit trail: the values of PWD= and Password= and the password
/// of "scheme://user:password@host" are replaced by asterisks.
QString MaskPasswords(QString connection);
