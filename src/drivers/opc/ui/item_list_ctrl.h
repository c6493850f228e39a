#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "toolkit/controls/ui_text.h"

/// How a column of items looks and is edited.
struct ItemColumnLook {
    enum class Kind {
        Text,
        Number,
        Choice,
        Check
    };

    UiText heading;
    int width = 0;
    Kind kind = Kind::Text;
    int maxLength = 0;        ///< Of a text or a number; 0 for no limit.
    QStringList choices = {}; ///< Of a choice.
    bool setsMarked = true;   ///< A click on the heading sets the column in all marked rows.
    bool isFixed = false;     ///< Not to be typed into.
};

/// Shows the items of a device and edits them in place. GUI thread.
class OPCItemListCtrl : public MarkedListCtrl {
public:
    /// Takes the cells over. False, after a message about the first wrong number, when there is one.
    bool ApplyListEdits();
    /// The marked rows or, when there are none, all.
    std::vector<int> MarkedOrAllRows() const;
    int FirstMarkedRow() const;
    /// Shows the items anew, without marks. Edits that were not taken over are lost.
    void Fill();

    virtual int ItemCount() const = 0;
    virtual void RemoveMarked() = 0;
    virtual void RemoveAll() = 0;

protected:
    OPCItemListCtrl(std::vector<ItemColumnLook> looks, bool readOnly);

    /// `column` counts from the first one after the marks. A check box has the texts "" and "1".
    virtual QString TextOf(int row, int column) const = 0;
    /// False when the text is no number.
    virtual bool Take(int row, int column, const QString& typed) = 0;

    bool OnColumnClick(int column) override;

private:
    QString CellText(int row, int column) const;
    std::optional<QString> AskForSharedText(const ItemColumnLook& look) const;

    const std::vector<ItemColumnLook> m_looks;
    const bool m_readOnly;
};

template <class Item>
struct ItemColumn {
    ItemColumnLook look;
    std::function<QString(const Item&)> text;
    std::function<bool(Item&, const QString&)> take; ///< Only for texts that differ from the shown one.
};

/// Edits the given items.
template <class Item>
class OPCItemListOf : public OPCItemListCtrl {
public:
    OPCItemListOf(std::vector<Item>& items, const std::vector<ItemColumn<Item>>& columns, bool readOnly)
        : OPCItemListCtrl(LooksOf(columns), readOnly), m_items(items), m_columns(columns)
    {
        Fill();
    }

    int ItemCount() const override { return static_cast<int>(m_items.size()); }
    std::vector<Item>& Items() const { return m_items; }

    void RemoveMarked() override
    {
        EraseMarked(m_items);
        Fill();
    }
    void RemoveAll() override
    {
        m_items.clear();
        Fill();
    }
    /// A position beyond the end appends.
    void Insert(int position, const std::vector<Item>& added)
    {
        m_items.insert(m_items.begin() + std::clamp(position, 0, ItemCount()), added.begin(), added.end());
        Fill();
    }

protected:
    QString TextOf(int row, int column) const override { return m_columns[column].text(m_items[row]); }
    bool Take(int row, int column, const QString& typed) override
    {
        return m_columns[column].take(m_items[row], typed);
    }

private:
    static std::vector<ItemColumnLook> LooksOf(const std::vector<ItemColumn<Item>>& columns)
    {
        std::vector<ItemColumnLook> looks;
        for (const ItemColumn<Item>& column : columns)
            looks.push_back(column.look);
        return looks;
    }

    std::vector<Item>& m_items;
    const std::vector<ItemColumn<Item>> m_columns;
};
