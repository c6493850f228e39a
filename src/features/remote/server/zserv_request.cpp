#include "features/remote/server/zserv_request.h"

#include "common/format.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/users/directory_groups.h"
#include "engine/settings/users/user_access.h"

namespace {

constexpr std::size_t MostWaitingCommands = 200;

} // namespace

std::shared_ptr<CProject> ZServRequest::Project() const
{
    return ZServFindProject(header.guid);
}

std::shared_ptr<CProject> ZServRequest::RequiredProject() const
{
    std::shared_ptr<CProject> project = Project();
    RequireOfPeer(project != nullptr);
    return project;
}

void ZServRequest::RequireRight(std::initializer_list<Right> rights, const CProject* project,
                                const QString& userName) const
{
    RequireOfPeer(MayUserOfClient(rights, project, userName, client->directoryUser));
}

int ZServRequest::Device() const
{
    return CheckedIndex(header.p5, DeviceCount());
}

bool ZServRequest::AppendIfFits(QByteArray& list, const QByteArray& entry) const
{
    constexpr int Margin = 10;
    const bool fits = list.size() + entry.size() + Margin <= header.replyCapacity;
    if (fits)
        list += entry;
    return fits;
}

void ZServRequest::ReplyNumber(std::int32_t number)
{
    ByteWriter writer;
    writer.Put(number);
    ReplyCapped(writer.Bytes());
}

void ZServRequest::Post(MainFrameCommandInfo command) const
{
    RequireOfPeer(TheCommandQueue().Commands().size() < MostWaitingCommands);
    command.client = client->Requester();
    PostCommand(std::move(command));
}

const RequestHandler* RequestTable::Find(std::uint32_t code) const
{
    const auto found = m_handlers.find(code);
    return found != m_handlers.end() ? &found->second : nullptr;
}

const RequestTable& TheRequestTable()
{
    static const RequestTable Table = [] {
        RequestTable table;
        for (const auto add : {AddLinkRequests, AddProjectRequests, AddFileRequests, AddAlarmRequests,
                               AddDeviceRequests, AddProgramRequests, AddBatchRequests})
            add(table);
        return table;
    }();
    return Table;
}

std::shared_ptr<CProject> ZServFindProject(const QUuid& guid)
{
    if (std::shared_ptr<CProject> running = TheEngine().FindRunningProject(guid))
        return running;
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project->settings.guid == guid && !project->IsRemoteView() && !project->document.closing)
            return project;
    }
    return nullptr;
}

bool MayUserOfClient(std::initializer_list<Right> rights, const CProject* project, const QString& userName,
                     const LDAPUserInfo& directoryUser)
{
    const StatedDirectoryGroups groups(directoryUser);
    const bool allowed =
        std::ranges::any_of(rights, [&](Right right) { return CheckClientUserRight(right, project, userName); });
    if (!allowed)
        AddDeviceMessage(MessageKind::SystemInformation,
                         Format("The user %s lacks the right for this action.", userName));
    return allowed;
}

QString JoinLines(const QStringList& lines)
{
    return lines.isEmpty() ? QString() : lines.join(u'\n') + u'\n';
}

QString RequiredPath(const std::optional<QString>& checked)
{
    RequireOfPeer(checked.has_value());
    return *checked;
}
