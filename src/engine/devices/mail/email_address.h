#pragma once

#include <QStringView>

/// Whether the text has the form of an address. A local part alone is one too.
bool IsValidEmailAddress(QStringView address);
