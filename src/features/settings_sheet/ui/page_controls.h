#pragma once

// What several pages of the settings share. GUI thread only.

#include "toolkit/forms/form.h"
#include "toolkit/lists/dialogs/dialog_list.h"

#include <climits>

inline constexpr int MaxSettingsPathLength = 260;

/// A framed list whose cells are edited in place.
class SettingsList : public DialogListCtrl {
public:
    /// It asks for the height of `rows` rows.
    explicit SettingsList(int rows);

    QSize sizeHint() const override;

    /// Gives the column the room that the others leave.
    void StretchColumn(int column);
    void SetEditableCell(int row, int column, const QString& text, int limit = MaxSettingsPathLength);
    /// The columns "#" and "Connect" of a list of connections, and a row of it.
    void AddConnectionColumns();
    int AddConnectionRow(bool connect);
    static constexpr int ConnectColumn = 1;

    /// A cell's button was pressed. A result that is not empty becomes the cell's text.
    std::function<QString(int row, int column)> onButton;

protected:
    bool OnCellButton(int row, int column, QString& text) override;

private:
    int m_rows;
};

/// Ties a list to its data: `fill` gets it empty, `store` with no edit pending.
void ExchangeList(FormHost& host, SettingsList& list, std::function<void()> fill, std::function<void()> store);

/// For an edit that refuses nothing: the number that its text begins with, or 0, is brought into the range.
Bound<QString> ClampedNumber(int& variable, int minimum = INT_MIN, int maximum = INT_MAX);

/// An edit with a "..." button that asks for a folder.
Field<XEdit> AddFolderField(Form form, int editId, int buttonId, const UiText& label, QString& path);

/// Whether a service on this computer does the measuring.
bool RunsBesideService();
