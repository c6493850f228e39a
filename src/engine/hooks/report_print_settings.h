#pragma once

#include "engine/project/model/settings/display_settings.h"

#include <QList>
#include <QSize>
#include <QStringList>

#include <memory>
#include <set>

class CProject;

/// A finished table of texts, as the report window shows it.
struct ReportPrintSettings {
    std::shared_ptr<CProject> project = {}; ///< null for a report that belongs to none
    QString title = QStringLiteral("Report");
    QStringList headers = {};
    QList<int> columnWidths = {}; ///< in characters; further columns start from the length of their header
    QStringList rows = {};        ///< cells separated by tabs
    /// Cells shown as bars: "row;column;percent;colour", the colour as hexadecimal 0x00BBGGRR.
    QStringList barCells = {};
    QSize size = {400, 300};
    float scale = 1;
    PrintLayoutSlot layoutSlot = PrintLayoutSlot::EventLog;
    QByteArray fileImage = {};         ///< what a report job writes to its file
    std::set<int> decimalColumns = {}; ///< exported with the user's decimal separator
};
