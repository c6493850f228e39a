#include "toolkit/dialogs/multi_input_dialog.h"

#include <array>

namespace {

constexpr std::size_t RowsPerColumn = 15;
constexpr int ColumnWidth = 390;
constexpr int EditWidth = 170;
constexpr std::array EditIds{2776, 2785, 2793, 2800, 2806, 2813, 2816, 2818, 2820, 2822, 2824, 2826, 2828, 2830, 2832,
                             2834, 2836, 2839, 2843, 2845, 2840, 2846, 2848, 2850, 2852, 2854, 2856, 2858, 2860, 2862};

} // namespace

XMultiInputDialog::XMultiInputDialog(QWidget* parent) : XDialog("Input fields", parent) {}

void XMultiInputDialog::OnInitDialog()
{
    const std::size_t count = std::min(entries.size(), EditIds.size());
    SetInitialSize(count > RowsPerColumn ? 2 * ColumnWidth : ColumnWidth);
    Form columns = Body().Row();
    for (std::size_t first = 0; first < count; first += RowsPerColumn) {
        Form column = columns.Column();
        for (std::size_t row = first; row < std::min(count, first + RowsPerColumn); ++row) {
            XMultiInputInfo& entry = entries[row];
            const QString label = entry.label.isEmpty() ? " " : QString(entry.label).replace("&", "&&");
            column.Edit(EditIds[row], label, entry.value).MaxLength(entry.maximumLength)->setMinimumWidth(EditWidth);
        }
    }
}
