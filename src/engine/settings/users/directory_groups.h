#pragma once

#include <QString>

/// Whether the user file gives rights to a directory group of this name, in whatever case. Any thread.
bool IsKnownLDAPGroup(const QString& name);
