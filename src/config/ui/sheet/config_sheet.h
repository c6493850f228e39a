#pragma once

#include "config/ui/sheet/config_page.h"

#include <memory>

/// "ZELK Settings", with the pages that the logged-in user has the right to. A page's changes are in effect once it
/// was left; the opener saves them. GUI thread only.
class ConfigSheet : public XPropertySheet {
public:
    explicit ConfigSheet(QWidget* parent = nullptr);

    /// Index of the page with this title, or -1.
    int FindPage(const QString& title) const;

    ConfigSheetOutcome outcome;
};

/// Adds the pages in their order.
void AddConfigPages(ConfigSheet& sheet);

/// Serves the command "ZELK settings..." for as long as the result is kept.
std::shared_ptr<void> RegisterConfigSheet();
