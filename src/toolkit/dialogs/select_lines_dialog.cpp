#include "toolkit/dialogs/select_lines_dialog.h"

#include "common/format.h"
#include "common/strings/number_lists.h"
#include "common/texts.h"
#include "toolkit/dialogs/texts.h"

namespace {

constexpr int DialogWidth = 500;
constexpr int LongestRangeText = 200;

} // namespace

XSelectDialog::XSelectDialog(const SelectLinesOptions& options)
    : XDialog(options.caption.isEmpty() ? "Select lines to be marked/unmarked" : options.caption, nullptr,
              DialogButtons::None)
{
    SetInitialSize(DialogWidth);
    if (options.flags.Has(SelectLinesFlag::PresetRange))
        rangeText = Format("%d-%d", options.firstLine, options.lastLine);
    Body().Edit(IdEdit, {}, rangeText).MaxLength(LongestRangeText);

    AddEndButton(IdSelect, "Select", SelectResult)->setDefault(true);
    if (options.flags.Has(SelectLinesFlag::OfferUnselect))
        AddEndButton(IdUnselect, "Unselect", UnselectResult);
    if (!options.extraButtonText.isEmpty())
        AddEndButton(IdExtra, options.extraButtonText, ExtraResult);
    AddButton(
        IdCancel, text::CancelButton, [this] { OnCancel(); }, ButtonPlace::Main);
}

SelectLinesResult ShowSelectLinesDialog(std::vector<std::uint8_t>& selection, int lineCount,
                                        const SelectLinesOptions& options)
{
    if (options.flags.Has(SelectLinesFlag::ClearFirst))
        std::ranges::fill(selection, 0);
    XSelectDialog dialog(options);
    const int code = dialog.DoModal();
    if (code == IdCancel)
        return {};
    const RangeListOptions parsing{
        .zeroBased = options.flags.Has(SelectLinesFlag::ZeroBased),
        .unselect = code == XSelectDialog::UnselectResult || options.flags.Has(SelectLinesFlag::Unselect),
        .numberOfName = options.numberOfName,
        .onUnknownName = [](const QString& piece) { ShowMessage(text::SyntaxError, piece); },
    };
    return {.applied = ParseRangeList(dialog.rangeText, selection, lineCount, parsing),
            .byExtraButton = code == XSelectDialog::ExtraResult};
}
