#pragma once

#include <QList>
#include <QString>

// The table through which stored paths with macros such as "($PROJECTDIR)" become real ones. Any thread.
// Every function in common/files/ that touches a file applies it, so callers pass stored paths unchanged.

struct W_FileReplacementInfo {
    QString from;
    QString to;
};

/// Returns the index of the new pair.
int AddPathSubstitution(const W_FileReplacementInfo& pair, bool clearFirst = false);
void ClearPathSubstitutions();
/// Replaces the whole table in one step, so that no other thread sees half of it.
void SetPathSubstitutions(const QList<W_FileReplacementInfo>& pairs);

/// Applies the pairs in order, ignoring case.
[[nodiscard]] QString ApplyPathSubstitutions(const QString& path);

/// Substituted and mapped: the form to hand to Qt, a library or another program.
QString ToNativePath(const QString& path);
