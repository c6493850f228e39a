#pragma once

#include "workbench/dialogs/config_page.h"

#include <memory>

/// "ZELK Settings", with the pages that the logged-in user has the right to. A page's changes are in effect once it
/// was left, until Cancel puts all back; the opener saves them. GUI thread only.
class ConfigSheet : public XPropertySheet {
public:
    static constexpr int IdPrint = 4041;
    static constexpr int IdExport = 3196;

    explicit ConfigSheet(QWidget* parent = nullptr, int firstPage = 0);

    /// Index of the page with this title, or -1.
    int FindPage(const QString& title) const;

    /// After Cancel: has the settings, and what follows them, as they were when the sheet opened. False when the audit
    /// trail has recorded a change: after an automatic logout, all pages that were left stay in effect, but for the
    /// libraries.
    bool PutBack();

    ConfigSheetOutcome outcome;

private:
    void OnPrint();
    void OnExport();

    const std::shared_ptr<const BaseConfigInfo> m_settings;
    const ProgramFolders m_folders;
    const int m_language;
};

/// Adds the pages in their order.
void AddConfigPages(ConfigSheet& sheet);

/// Serves the command "ZELK settings..." for as long as the result is kept.
std::shared_ptr<void> RegisterConfigSheet();
