#pragma once

#include <QByteArray>
#include <QString>

#include <optional>
#include <set>

class XListCtrl;
class XListView;

/// The Export command of a list view: asks for a file and writes the list to it. In `decimalColumns` the point
/// becomes the locale's decimal separator. Tells whether the file was written. GUI thread only.
bool ExportListCtrlCsv(XListView& view, const std::set<int>& decimalColumns = {});

/// The content of that file: the title, the headings and the selected rows, or all when none is selected.
QByteArray FormatListCsv(const XListCtrl& list, const std::optional<QString>& title,
                         const std::set<int>& decimalColumns, QChar decimalSeparator);
