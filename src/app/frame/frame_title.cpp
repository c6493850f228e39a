#include "app/frame/frame_title.h"

#include "app/core/texts.h"
#include "app/frame/texts.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/system/file_version_info.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/users.h"

namespace {

QString DataSourcePart()
{
    const std::optional<int> source = Connected<RemoteClient>().ChosenProjectServer();
    const QString name = source ? ConnectionName(*source) : QString();
    return name.isEmpty() ? QString() : Format(" (--> %s)  ", name);
}

QString BatchSessionPart()
{
    const BatchSession& session = Connected<BatchSession>();
    if (!session.IsLoaded() || session.RemoteConnection().value_or(LocalServiceConnection) != LocalServiceConnection)
        return {};
    return Format(" %s: %s | ", text::TitleBatchSession, GetFileBaseName(session.SessionFile()));
}

QString DataMark(const CProject& project)
{
    if (project.IsRemoteView() && project.files.derivedBasePath.IsEmpty())
        return {};
    // The file of a batch is listed once something has been written to it, which may be at its end, and then stays the
    // selected one.
    if (project.batch.linked && project.IsMeasuring())
        return project.batch.batchName.isEmpty() ? QString() : " " + project.autoFiles.onlineName;
    if (!project.HasRecordedData())
        return "*";
    const bool readsAutoFile = project.settings.autoFile.IsOn() && project.autoFiles.selectedIndex != 0;
    return readsAutoFile ? " " + project.autoFiles.selected.name : QString();
}

QString ProjectPart(const CProject& project)
{
    const ProjectOrigin origin = project.settings.origin;
    QString part = LoadResourceText(origin == ProjectOrigin::BatchFile ? text::TitleBatchFile : text::Project) + ": ";
    if (origin == ProjectOrigin::RemoteView)
        part += u'~';
    else if (origin == ProjectOrigin::ReceivedFile)
        part += u'#';
    else if (project.IsMeasuring())
        part += u'!';
    part += ShownProjectName(project) + DataMark(project);
    if (project.run.condition.Has(ProjectState::MeasurementEnded))
        part += LoadResourceText(text::MeasurementStoppedMark);
    return part;
}

} // namespace

QString ConnectionName(int connection)
{
    if (connection == LocalServiceConnection)
        return LoadResourceText(text::Service);
    if (connection < 0 || connection >= RemoteServerCount)
        return LoadResourceText(text::Local);
    return Settings()->remote.connections[static_cast<std::size_t>(connection)].computer;
}

QString ComposeMainTitle()
{
    const FileVersionInfo version = FileVersionInfo::OfProgram();
    QString title =
        Format("ZELK %d.%d    ", version.numbers[0], version.numbers[1]) + DataSourcePart() + BatchSessionPart();
    if (const QString user = GetCurrentUserName(); !user.isEmpty())
        title += Format("(%s)   ", user);
    if (const std::shared_ptr<CProject> project = GetActiveProject())
        title += ProjectPart(*project);
    return title;
}
