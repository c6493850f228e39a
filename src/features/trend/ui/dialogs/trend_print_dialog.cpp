#include "features/trend/ui/dialogs/trend_print_dialog.h"

#include "engine/project/windows/graph_settings.h"
#include "toolkit/dialogs/x_dialog.h"

#include <QRadioButton>

namespace {

enum ControlId {
    IdByCount = 101,
    IdByTime,
    IdPageCount,
    IdPageSpan,
    IdPageSpanUnit
};

constexpr int MostPages = 999;
constexpr double ShortestSpan = 0.001;
constexpr double LongestSpan = 1'000'000;

} // namespace

bool AskTrendPrintOptions(TrendPrintOptions& options)
{
    XDialog dialog("Print graphic");
    Form form = dialog.Body();
    const auto mode = form.Radios({}, options.splitMode,
                                  {{IdByCount, "Number of pages"}, {IdByTime, "Time range per page"}}, Qt::Horizontal);
    form.Spin(IdPageCount, "Pages:", options.pageCount, 1, MostPages).EnabledIf(mode->Button(0));
    const auto span = form.Number(IdPageSpan, "Time range:", options.pageSpanValue);
    span.Range(ShortestSpan, LongestSpan).EnabledIf(mode->Button(1));
    form.Beside(span).Choice(IdPageSpanUnit, {}, options.pageSpanUnit, {"Seconds", "Minutes", "Hours"});
    return dialog.DoModal() == IdOk;
}
