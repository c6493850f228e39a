#pragma once

#include "features/project_editor/paint/print_selection.h"
#include "toolkit/dialogs/x_dialog.h"

#include <array>

class CProject;

/// "Printout settings": a check box for each column that the grid shows, and for the extra pages.
class DialogPrintConfig : public XDialog {
public:
    static constexpr int IdBasicPage = 3661;
    static constexpr int IdOptions = 2938;
    static constexpr int IdHideDevices = 4182;
    static constexpr int IdHideChannels = 4183;

    /// `stored` is the selection as the last settings keep it.
    DialogPrintConfig(const CProject& project, const std::vector<std::uint8_t>& stored);

    PrintSelection Selection() const;

private:
    std::vector<ConfigColumn> m_columnOrder;
    std::array<bool, 256> m_ticked{}; ///< by entry of the stored list
};
