#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/mqtt/mqtt_settings.h"

/// Shows the read channels of an MQTT device and edits them. A click on a heading sets that column in all marked rows.
/// GUI thread.
class MQTTReadListCtrl : public MarkedListCtrl {
public:
    enum Column : int {
        Name = MarkColumn + 1,
        Topic,
        Item,
        X1,
        Y1,
        X2,
        Y2,
        Decimals,
        Unit,
        Timeout
    };

    MQTTReadListCtrl(MQTTChannels& channels, bool readOnly);

    /// Takes the cells into the channels. False, after a message, when a cell is wrong or missing.
    bool ApplyListEdits();
    /// A position beyond the end appends.
    void InsertChannels(int position, const MQTTChannels& added);
    void RemoveMarkedChannels();
    void RemoveAllChannels();
    MQTTChannels MarkedOrAllChannels() const;

protected:
    bool OnColumnClick(int column) override;

private:
    void FillChannelList();
    /// The message about a row that is not right; empty when all are.
    QString TakeRows();
    /// False when a number is none.
    bool TakeRow(int row);
    std::optional<QString> AskForCellText(Column column) const;

    MQTTChannels& m_channels;
    const bool m_readOnly;
};
