#include "features/project_editor/ui/grid/dialogs/print_config_dialog.h"

#include "common/format.h"
#include "features/project_editor/grid_cells.h"

#include <algorithm>

namespace {

struct ColumnBox {
    int id = NoId;
    const char* caption = nullptr; ///< null for a user column
};

/// By `ConfigColumn`.
constexpr std::array<ColumnBox, ConfigColumnCount> Boxes{{
    {},
    {3214, "Device"},
    {2759, "Channel name"},
    {3021, "Unit"},
    {3638, "Tag"},
    {2720, "Comment"},
    {3205, "Color"},
    {3641, "YMin"},
    {3644, "YMax"},
    {3646, ".*"},
    {3648, "Text output"},
    {3650, "Graphic output"},
    {3652, "Digital output"},
    {3654, "Export output"},
    {3656, "Marker"},
    {2695, "Math formula"},
    {3659, "Math on"},
    {3281, "Alarms (extra page)"},
    {4145, "Reference measurement"},
    {3518, "Output (extra page)"},
    {4147},
    {4148},
    {4149},
    {4150},
    {4151},
    {4152, "Data mode"},
    {3867, "LOG"},
    {4153},
    {4154},
    {4155},
    {4156},
    {4157},
    {4158, "Save factor"},
    {},
    {4159},
    {4160},
    {4161},
    {4162},
    {4163},
    {},
    {4164, "Line width"},
}};

constexpr int BoxesPerColumn = 14;

QString CaptionOf(const CProject& project, ConfigColumn column)
{
    const std::optional<int> user = UserColumnIndex(column);
    if (!user)
        return Boxes[static_cast<int>(column)].caption;
    const QString name = GetColumnHeading(project, column).replace(u'&', "&&");
    return name.isEmpty() ? Format("User column %d", *user + 1) : name;
}

} // namespace

DialogPrintConfig::DialogPrintConfig(const CProject& project, const std::vector<std::uint8_t>& stored)
    : XDialog("Printout settings"), m_columnOrder(GetColumnOrder(project.settings.columns))
{
    for (const std::uint8_t entry : stored) {
        const bool hidden = entry < ConfigColumnCount && !project.settings.columns[entry].visible;
        m_ticked[entry] = !hidden;
    }

    Form items = Body().Group("Printout items:").Row();
    Form boxes = items.Column();
    int count = 0;
    const auto add = [&](int id, const QString& caption, int entry) {
        if (count > 0 && count % BoxesPerColumn == 0)
            boxes = items.Column();
        boxes.Check(id, caption, m_ticked[entry]);
        ++count;
    };
    add(IdBasicPage, "Basic project configuration", PrintBasicPageMark);
    for (const ConfigColumn column : m_columnOrder) {
        if (const int id = Boxes[static_cast<int>(column)].id; id != NoId)
            add(id, CaptionOf(project, column), static_cast<int>(column));
    }
    add(IdOptions, "Options", PrintOptionsMark);
    boxes.Stretch();

    Form extras = Body().Group("Extras:");
    extras.Check(IdHideDevices, "Don´t print device names", m_ticked[HideDeviceNamesMark]);
    extras.Check(IdHideChannels, "Don´t print channel names", m_ticked[HideChannelNamesMark]);
}

PrintSelection DialogPrintConfig::Selection() const
{
    std::vector<std::uint8_t> stored;
    for (std::size_t entry = 0; entry < m_ticked.size(); ++entry) {
        if (m_ticked[entry])
            stored.push_back(static_cast<std::uint8_t>(entry));
    }
    return PrintSelection::FromStored(stored, m_columnOrder);
}
