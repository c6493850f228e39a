#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/sms_receiver/sms_settings.h"

/// Shows and edits the channels of an SMS receiver. GUI thread.
class SMSListCtrl : public MarkedListCtrl {
public:
    enum Column : int {
        Name = MarkColumn + 1,
        SenderId,
        SearchText,
        Count,
        Start,
        Length,
        X1,
        Y1,
        X2,
        Y2,
        Unit,
        Decimals,
        Difference
    };

    SMSListCtrl(std::vector<SMSDRVChannelInfo>& channels, bool readOnly);

    void Fill();
    /// Takes the cells into the channels.
    void ReadBack();
    void InsertChannels(int position, int count);
    void DeleteMarkedChannels();

private:
    std::vector<SMSDRVChannelInfo>& m_channels;
    const bool m_readOnly;
};
