#include "features/project_editor/ui/grid/dialogs/print_config_dialog.h"

#include "common/format.h"
#include "features/project_editor/column_table.h"

#include <algorithm>

namespace {

constexpr std::array<int, UserColumnCount> UserColumnBoxes{4147, 4148, 4149, 4150, 4151, 4153, 4154, 4155,
                                                           4156, 4157, 4159, 4160, 4161, 4162, 4163};

constexpr int BoxesPerColumn = 14;

QString UserColumnName(const CProject& project, int userColumn)
{
    const QString name = QString(project.settings.userColumns[userColumn].name).replace(u'&', "&&");
    return name.isEmpty() ? Format("User column %d", userColumn + 1) : name;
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
        const int entry = static_cast<int>(column);
        if (const std::optional<int> user = UserColumnIndex(column))
            add(UserColumnBoxes[*user], UserColumnName(project, *user), entry);
        else if (const PrintBox& box = FindStandardColumn(column)->printBox; box.id != NoId)
            add(box.id, box.caption, entry);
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
