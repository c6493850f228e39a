#pragma once

// The contents of the configuration printout, apart from any page. GUI thread.

#include "common/geometry/color.h"
#include "common/prompts.h"
#include "features/project_editor/paint/print_selection.h"

#include <functional>
#include <optional>

class CProject;
struct Channel;
struct ConfigSession;

/// A text, a colour field or a marker.
struct PrintCell {
    QString text = {};
    std::optional<Color> color = {};
    std::optional<int> marker = {};
};

struct PrintRow {
    int channelNumber = 0;
    int slot = 0;   ///< the alarm level or the output
    int action = 0; ///< index into the project's alarm actions
};

struct PrintColumn {
    PromptText heading;
    int width; ///< characters
    std::function<PrintCell(const Channel&, const PrintRow&)> cell;
    Qt::Alignment alignment = Qt::AlignHCenter;
};

/// Its cells refer to the session, which must outlive it.
struct PrintTable {
    PromptText title;
    std::vector<PrintColumn> columns;
    std::vector<PrintRow> rows;
};

/// The basic configuration page, title first.
QStringList BasicConfigurationLines(const CProject& project);

/// Of the marked channels, or of all when none is marked.
PrintTable MakeChannelTable(const ConfigSession& session, const PrintSelection& selection);
/// The chosen ones among the tables of alarms, alarm options, alarm actions, outputs and options.
std::vector<PrintTable> MakeExtraTables(const ConfigSession& session, const PrintSelection& selection);
