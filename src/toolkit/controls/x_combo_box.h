#pragma once

#include <QComboBox>

/// The program's drop-down list; after MakeEditable also an edit field.
class XComboBox : public QComboBox {
public:
    explicit XComboBox(QWidget* parent = nullptr);

    /// With `autocomplete`, typed text is completed with the first item that begins with it, in any case.
    void MakeEditable(bool autocomplete = true);

    /// The mouse wheel scrolls the parent instead of changing the selection.
    bool forwardWheel = false;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
};

/// Appends the text with its index as item data; returns the index.
int AddComboItemIndexed(QComboBox& combo, const QString& text);

/// Adds `text` (with `addOnlyIfMissing` only if no item begins with it), then selects the first item that begins with
/// `selectText`; item 0 if nothing is selected after that. Case is ignored.
void ComboAddAndSelect(QComboBox& combo, const QString& text, bool addOnlyIfMissing, const QString& selectText);
void FillComboFromArray(QComboBox& combo, const QStringList& strings, int index);
void FillComboWithNumbers(QComboBox& combo, int from, int to);
/// Selects the item equal to `text` and returns its index; else -1, having selected item 0 if `selectFirst`.
int SelectComboItemByText(QComboBox& combo, const QString& text, bool selectFirst);
