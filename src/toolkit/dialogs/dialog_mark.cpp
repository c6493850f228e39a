#include "toolkit/dialogs/dialog_mark.h"

#include "common/format.h"
#include "common/time/time_text.h"
#include "toolkit/dialogs/time_dialog.h"

DialogMark::DialogMark(TimeValue start, TimeValue end, QWidget* parent)
    : XDialog("Set marking", parent), spanStart(start), spanEnd(end), m_span(Body().Display(IdSpan, {}))
{
    Body().Radios({}, choice, {{IdMark, "Mark time span"}, {IdUnmark, "Unmark time span"}});
    Body().Button(IdChangeSpan, "Change time span", [this] {
        RunTimeDialog(spanStart, spanEnd);
        ShowSpan();
    });
    AddExchange([this] { ShowSpan(); }, {});
}

void DialogMark::ShowSpan()
{
    m_span->setText(Format("%s - %s", FormatDateTime(spanStart), FormatDateTime(spanEnd)));
}
