#pragma once

#include "features/value_windows/paint/numeric/num_printout.h"
#include "toolkit/dialogs/x_dialog.h"

/// Asks what of a numeric table is to be printed.
class NumPrintDialog : public XDialog {
public:
    enum ControlId {
        IdChannelSelection = 2672,
        IdVisibleChannels = 2675,
        IdChannelList = 2776,
        IdSetTimeRange = 3496,
        IdStartTime = 3497,
        IdEndTime = 3498,
        IdStep = 3665,
    };

    /// `preset` has the channels that the window shows.
    NumPrintDialog(CProject& project, NumPrintJob preset);

    /// After OK. Without channels when the list names none.
    NumPrintJob Job() const;

private:
    enum class Channels {
        Listed,
        Visible
    };

    void ChooseTimes();
    void ShowTimes();

    CProject& m_project;
    NumPrintJob m_job;
    Channels m_channels = Channels::Visible;
    QString m_list;
    Field<XStatic> m_start;
    Field<XStatic> m_end;
};

/// Asks for the layout, runs the project's print script, asks for the printer and prints. GUI thread only.
void PrintNumTable(const NumTable& table, const NumPrintJob& job, PageLayoutPtr& layout);
