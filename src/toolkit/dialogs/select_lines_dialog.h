#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <cstdint>
#include <functional>
#include <vector>

enum class SelectLinesFlag : std::uint8_t {
    ZeroBased = 0x01,
    Unselect = 0x02,      ///< Every button clears the lines.
    PresetRange = 0x04,   ///< Starts with the text "firstLine-lastLine".
    OfferUnselect = 0x08, ///< Shows the "Unselect" button.
    ClearFirst = 0x10,    ///< Clears the whole selection before the dialog opens.
};

struct SelectLinesOptions {
    /// Empty keeps the standard one.
    UiText caption;
    /// Optional: the number of a name, 0 if it names nothing.
    std::function<int(const QString& piece)> numberOfName;
    Flags<SelectLinesFlag> flags;
    int firstLine = 0;
    int lastLine = 0;
    /// Empty: no extra button.
    UiText extraButtonText;
};

/// Asks for a range list such as "1-3,5".
class XSelectDialog : public XDialog {
public:
    static constexpr int IdEdit = 2582;
    static constexpr int IdSelect = 33002;
    static constexpr int IdUnselect = 2585;
    static constexpr int IdExtra = 2668;
    static constexpr int ExtraResult = 10;
    static constexpr int SelectResult = 11;
    static constexpr int UnselectResult = 13;

    explicit XSelectDialog(const SelectLinesOptions& options);

    QString rangeText;
};

/// Both false after Cancel.
struct SelectLinesResult {
    bool applied = false;
    bool byExtraButton = false;
};

/// Asks for a range list and applies it to `selection`, one byte per line.
SelectLinesResult ShowSelectLinesDialog(std::vector<std::uint8_t>& selection, int lineCount,
                                        const SelectLinesOptions& options = {});
