#pragma once

#include "common/flags.h"
#include "toolkit/dialogs/x_dialog.h"

#include <QIcon>

#include <cstdint>
#include <vector>

/// One entry of the two selection windows.
struct XLVSInfo {
    QStringList texts{}; ///< The label, then the further columns of a table.
    int image = 0;
    int value = 0; ///< The caller's own.
    bool marked = false;
};

enum class XLVSFlag : std::uint8_t {
    XLVS_MULTISELECT = 1, ///< OK marks every selected entry.
    XLVS_CLICKSELECT = 2, ///< No buttons; one click chooses.
    XLVS_SORTED = 4,
};
using enum XLVSFlag;

/// A list of icons. Set the fields, then call DoModal().
class XLVSelectionDialog : public XDialog {
public:
    static constexpr int IdList = 102;

    explicit XLVSelectionDialog(const UiText& caption = {}, Flags<XLVSFlag> flags = {}, QWidget* parent = nullptr);

    std::vector<XLVSInfo> entries;
    QList<QIcon> images;
    QSize iconSize{32, 32};
    QSize iconSpacing; ///< Invalid: the list's own.
    /// The entry to preselect; after OK of a single selection the chosen one. -1 for none.
    int chosenEntry = -1;

protected:
    void OnInitDialog() override;

private:
    void Fill(QListWidget& list);
    void Store(const QListWidget& list);

    Flags<XLVSFlag> m_flags;
};

/// Two check boxes below the table; one with an empty text is not shown.
struct XLVSOptions {
    QString firstText;
    bool firstState = false;
    QString secondText;
    bool secondState = false;
};

/// A table with a check box in each row. Entry 0 holds the headings. Entries and options are written to on OK only.
class XLVSelectionDialog2 : public XDialog {
public:
    static constexpr int IdList = 102;
    static constexpr int IdFirstOption = 114;
    static constexpr int IdSecondOption = 115;

    XLVSelectionDialog2(const UiText& caption, std::vector<XLVSInfo>& entries, XLVSOptions* options = nullptr,
                        QWidget* parent = nullptr);
};

// For these three a null icon means the standard one and an empty title "Select".

/// The index of the text that the user clicked, or -1. A label ends at the first tab or line break.
int SelectIconItem(const QStringList& texts, const QIcon& icon = {}, int preselect = -1, const UiText& title = {});
/// Appends the chosen texts to `result` and returns its size.
int SelectIconItems(const QStringList& texts, QStringList& result, const QIcon& icon = {}, int preselect = -1);
/// `lines` holds the headings, then one line for each row; cells are separated by line feeds. `checkedRows` is read
/// and, after OK, replaced. Returns the number of checked rows; 0 after Cancel.
int SelectCheckedLines(const QStringList& lines, QList<int>& checkedRows, XLVSOptions* options = nullptr,
                       const UiText& title = {});
