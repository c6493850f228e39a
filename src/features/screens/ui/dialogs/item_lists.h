#pragma once

#include "features/screens/ui/dialogs/item_dialog.h"
#include "toolkit/lists/dialogs/dialog_list.h"

// The lists in the items' dialogs. They change the dialog's copy of the item at once. GUI thread only.

/// Numbered rows with a check box, which marks them for deletion.
class ItemListCtrl : public DialogListCtrl {
public:
    /// Makes the rows anew from the item.
    void Rebuild();
    virtual void AddEntry() = 0;
    void DeleteCheckedEntries();
    QSize sizeHint() const override;

protected:
    explicit ItemListCtrl(SWItemInfo& item);

    /// Brings the item's entries into order, and counts them.
    virtual int PrepareEntries() = 0;
    virtual void FillRow(int row) = 0;
    virtual void DeleteEntry(int row) = 0;

    SWItemInfo& m_item;
};

/// Ascending thresholds with, by the item's type, their colours, texts and colours, or pictures.
class SWValueListCtrl : public ItemListCtrl {
public:
    static constexpr int ValueColumn = 1;

    SWValueListCtrl(SWItemInfo& item, XColorButton::CustomColours& customColours);

    void AddEntry() override;

protected:
    int PrepareEntries() override;
    void FillRow(int row) override;
    void DeleteEntry(int row) override;
    bool OnCellEditEnd(int row, int column, QString& text) override;
    bool OnCellButton(int row, int column, QString& text) override;

private:
    static constexpr int NoColumn = -1;

    XColorButton::CustomColours& m_customColours;
    int m_stringColumn = NoColumn;
    int m_colorColumn = NoColumn;
};

/// The actions of an item, in the order in which they run.
class SWActionListCtrl : public ItemListCtrl {
public:
    enum Column {
        KindColumn = 1,
        ItemColumn,
        OptionsColumn
    };

    void AddEntry() override;

protected:
    SWActionListCtrl(SWItemInfo& item, const UiTexts& kinds);

    virtual void EditItems(SWActionInfo& action) = 0;
    virtual void EditOptions(SWActionInfo&) {}

    int PrepareEntries() override { return static_cast<int>(m_item.actions.size()); }
    void FillRow(int row) override;
    void DeleteEntry(int row) override { m_item.actions.erase(m_item.actions.begin() + row); }
    void OnCellChoiceSelected(int row, int column, int index) override;
    bool OnCellButton(int row, int column, QString& text) override;

private:
    QStringList m_kinds;
};

/// Of a button.
class SWBListCtrl : public SWActionListCtrl {
public:
    SWBListCtrl(SWItemInfo& item, const ItemContext& context);

protected:
    void FillRow(int row) override;
    bool OnCellEditEnd(int row, int column, QString& text) override;
    void EditItems(SWActionInfo& action) override;
    void EditOptions(SWActionInfo& action) override;

private:
    const ItemContext& m_context;
};

/// Of a slider.
class SWSListCtrl : public SWActionListCtrl {
public:
    explicit SWSListCtrl(SWItemInfo& item);

protected:
    void FillRow(int row) override;
    void EditItems(SWActionInfo& action) override;
};

/// The names of the program's digital outputs, in list order.
QStringList AllDigitalOutputNames();
