#include "features/device_manager/ui/device_catalogue.h"

#include "common/files/files.h"
#include "common/format.h"
#include "common/system/program_folders.h"
#include "drivers/kit/ui/texts.h"
#include "engine/devices/table/device_type_table.h"
#include "features/device_manager/ui/texts.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QDir>

namespace {

struct Group {
    QString name;
    std::vector<DeviceType> types = {};
    std::vector<Group> groups = {};
};

Group& FindOrAddGroup(Group& parent, const QString& name)
{
    const auto group = std::ranges::find(parent.groups, name, &Group::name);
    return group == parent.groups.end() ? parent.groups.emplace_back(name) : *group;
}

bool IsOffered(DeviceType type)
{
    if (type == DeviceType::IRDEMO)
        return IsDirectory(QDir(GetProgramFolders().program).filePath("IRDemo"));
    return !HasDeviceTrait(type, DeviceTrait::NotOffered);
}

/// The makers, with the series of some.
Group MakeCatalogue()
{
    Group catalogue;
    for (const DeviceTypeInfo& info : DeviceTypeTable()) {
        if (!IsOffered(info.type))
            continue;
        const std::optional<const char*> maker = FindTypeFact(info.type, &DeviceTypeInfo::maker);
        const std::optional<const char*> series = FindTypeFact(info.type, &DeviceTypeInfo::series);
        Group& group = FindOrAddGroup(catalogue, maker ? *maker : Format("<%s>", text::CommonDevices));
        (series ? FindOrAddGroup(group, *series) : group).types.push_back(info.type);
    }
    return catalogue;
}

void AppendContents(std::vector<XTreeSelectInfo>& entries, const Group& group)
{
    for (const Group& subGroup : group.groups) {
        entries.emplace_back().text = subGroup.name;
        AppendContents(entries, subGroup);
    }
    entries.emplace_back().text = XTreeSelectInfo::EndOfSubGroups;
    for (const DeviceType type : group.types) {
        const DeviceTypeInfo& info = GetDeviceTypeInfo(type);
        entries.emplace_back().text = info.catalogueName ? info.catalogueName : info.name;
        entries.back().value = static_cast<int>(type);
    }
    entries.emplace_back().text = XTreeSelectInfo::EndOfGroup;
}

} // namespace

DeviceType SelectDeviceTypeFromCatalogue()
{
    std::vector<XTreeSelectInfo> entries;
    AppendContents(entries, MakeCatalogue());
    XTreeSelect dialog(text::AddNewDevice);
    dialog.SetHelpContext(text::TopicDeviceConfiguration.id);
    dialog.entries = &entries;
    dialog.Body().Label("See also help: Chapter devices!!!");
    if (dialog.DoModal() != IdOk || dialog.index < 0)
        return DeviceType::None;
    return static_cast<DeviceType>(entries.at(dialog.index).value);
}
