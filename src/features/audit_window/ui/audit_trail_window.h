#pragma once

#include "common/time/time_value.h"
#include "toolkit/lists/x_list_view.h"

/// The records of the audit trail, in time order and read-only, with the altered ones marked. GUI thread only.
class AuditTrailView : public XListView {
public:
    enum Command : CommandId {
        ChooseRange = 33700,
        Reload = 33701,
    };

    /// Shows the last 31 days, and whatever is recorded from now on.
    AuditTrailView();

    void OnInitialUpdate() override;
    void Refresh();
    bool OnListColumnClick(int column) override;
    /// Shows the archived file that a record names: a controller program or the setup of a device.
    void OnListDblClk(const QMouseEvent& event) override;

private:
    void OnChooseRange();

    TimeValue m_from;
    std::optional<TimeValue> m_to;
};

/// Makes the one window of the audit trail, or brings it up to date and activates it.
void OpenAuditTrailWindow();
