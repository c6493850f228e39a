#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <cstdint>
#include <vector>

class CProject;
class XListCtrl;

/// A drop-down column beside the channels.
struct ChannelExtraColumn {
    QString title = {}; ///< empty: no such column
    int width = 100;
    QStringList choices = {};
    std::vector<int> values = {}; ///< positions in `choices`
    int dialogWidth = 0;          ///< 0: as wide as the columns
};

/// Marks any of a project's channels, or of numbered lines. The fields change on OK only.
class DialogChannelSelection : public XDialog {
public:
    static constexpr int IdList = 2959;
    static constexpr int IdSelectRange = 4132;
    static constexpr int LinesWithoutProject = 1000;

    explicit DialogChannelSelection(CProject* project, const UiText& title = {}, QWidget* parent = nullptr);

    /// One byte for each line. Without a project its length is the number of lines.
    std::vector<std::uint8_t> selection;
    /// Marked as well at the start; afterwards all marked ones. Line i has the number i + `numberOffset`.
    std::vector<int> chosenNumbers;
    int numberOffset = 0;
    /// One value for each line.
    ChannelExtraColumn extra;

protected:
    void OnInitDialog() override;
    void OnOK() override;

private:
    void AddColumns();
    void AddRows(int count);
    std::vector<std::uint8_t> Marks() const;
    void ApplySelectionToList(const std::vector<std::uint8_t>& marks);
    void OnSelectRange();

    CProject* m_project;
    XListCtrl* m_list;
};

/// Lets the user change a list of channel numbers, which count from `offset`. The values of `extra` go with the
/// numbers, place by place. False, with nothing changed, when cancelled.
bool SelectChannels(CProject& project, std::vector<int>& numbers, int offset, const UiText& caption = {},
                    ChannelExtraColumn* extra = nullptr);
