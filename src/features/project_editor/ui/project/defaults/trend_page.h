#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/settings/project_settings.h"
#include "toolkit/dialogs/x_property_sheet.h"

/// What trend windows start with, and the trip lines drawn in them.
class DialogPDTrend : public XPropertyPage {
public:
    /// The controls of the online or the offline group.
    struct GroupIds {
        int useLayout;
        int layout;
        int useSpan;
        int span;
        int unit;
    };
    static constexpr GroupIds IdOnline{121, 122, 123, 124, 125};
    static constexpr GroupIds IdOffline{131, 132, 133, 134, 135};
    enum : int {
        IdFromStart = 136,
        IdFromEnd,
        IdTripLines,
        IdAddLine,
        IdDeleteLines
    };

    enum Column : int {
        Number,
        Active,
        Reference,
        Value,
        Colour,
        SplitScreen
    };

    DialogPDTrend(const SettingsAccess& access, ProjectSettings& settings);

private:
    void AddLayout(Form row, const GroupIds& ids, const char* caption, StartLayout& layout);
    /// Returns the part of the row that follows the check box.
    static Form AddTimeSpan(Form row, const GroupIds& ids, PresetTimeSpan& span);
    void AddTripLines(Form form, const CProject& project, std::vector<TripLineInfo>& lines);

    QStringList m_layoutNames;
    /// What the project stores for each of them.
    QStringList m_layoutReferences;
};
