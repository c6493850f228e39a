#pragma once

#include "features/web/web_projects.h"

enum class Polling {
    Never,
    ForLiveItems,
    Always
};

/// Replaces a page's mark-up by what this user may see, and adds the scripts for its buttons and live items. The page
/// may be in any encoding that extends ASCII; what is put in is UTF-8. GUI thread.
QByteArray ProcessPageMarkup(const QByteArray& page, const WebUser& user, Polling polling);
