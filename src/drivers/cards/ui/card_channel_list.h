#pragma once

#include "drivers/cards/card_family.h"
#include "drivers/kit/ui/marked_list_ctrl.h"

/// The channels of a card. A click on a heading sets that column in all marked rows. GUI thread.
class CardChannelList : public MarkedListCtrl {
public:
    enum class Column {
        Mark,
        Channel,
        Function,
        Range,
        Time,
        Averaging,
        Delay,
        OffsetCompensation,
        DryCircuit
    };

    /// Edits the card in place.
    CardChannelList(const CardFamily& family, Card& card, bool readOnly);

    /// After the card was changed from outside.
    void RefreshAll();
    /// The position of a column; -1 when this family does not have it.
    int PositionOf(Column column) const;

protected:
    void OnCellChoiceSelected(int row, int column, int index) override;
    void OnCellCheckChanged(int row, int column, bool checked) override;
    bool OnCellEditEnd(int row, int column, QString& typed) override;
    bool OnColumnClick(int column) override;

private:
    void AddColumns();
    void AddRows();
    void RefreshRow(int row);
    void ShowChoices(int row, Column column, const QStringList& choices, int index);
    void ShowCheck(int row, Column column, bool offered, bool checked);
    QStringList ChoicesOf(const CardChannel& channel, Column column) const;
    bool HasCheck(const CardChannel& channel, Column column) const;
    /// False for a function that the channel cannot have.
    bool Choose(int row, Column column, int index);
    void AfterEdit(bool refused);

    std::vector<int> MarkedVoltageRows() const;
    void SetColumnOfMarked(Column column);
    void SetChoiceOfMarked(Column column, const std::vector<int>& rows);
    void SetDelayOfMarked(const std::vector<int>& rows);

    const CardFamily& m_family;
    Card& m_card;
    const bool m_readOnly;
    std::vector<Column> m_columns;
};
