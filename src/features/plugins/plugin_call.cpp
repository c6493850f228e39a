#include "features/plugins/plugin_call.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/system/utf8.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/hooks/program_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/scan/scan_devices.h"

namespace {

constexpr std::uint32_t ProgramRequests =
    ZELK_CALL_TEMPLATE | ZELK_NEW_PROJECT | ZELK_START_PROJECT | ZELK_CLOSE_PROGRAM;
static_assert(ZELK_SAVE_PROJECT == static_cast<int>(ProjectJob::SaveProjectFile));

std::shared_ptr<CProject> FindByBaseName(const QString& name)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        const QString own = GetFileBaseName(project->files.path);
        if (own.compare(name, Qt::CaseInsensitive) == 0 || own.compare(GetFileBaseName(name), Qt::CaseInsensitive) == 0)
            return project;
    }
    return nullptr;
}

void DiscardScansOf(int device)
{
    const auto running = TheEngine().RunningProjects();
    for (const std::shared_ptr<CProject>& project : *running) {
        if (GetScanDeviceSlot(*project, device) >= 0)
            project->run.jobs.Set(ProjectJob::DiscardScan);
    }
}

} // namespace

PluginText::PluginText(const QString& text) : PluginText(text.toUtf8()) {}

PluginText PluginText::Path(const CProject* project)
{
    thread_local QString lastPath;
    thread_local QByteArray lastBytes;
    if (const QString path = project ? project->files.path.Get() : QString(); path != lastPath) {
        lastPath = path;
        lastBytes = path.toUtf8();
    }
    return lastBytes;
}

PluginText PluginText::Guid(const CProject* project)
{
    return project ? &project->settings.guid : nullptr;
}

void PluginText::CopyIfReplaced(QString& target) const
{
    if (m_address != m_bytes.constData())
        target = DecodeEither(m_address);
}

PluginBuffer::PluginBuffer(const QString& text) : m_given(text), m_givenBytes(text.toUtf8().left(ZELK_BUFFER_SIZE - 1))
{
    std::ranges::copy(m_givenBytes, m_bytes.begin());
}

QString PluginBuffer::Text() const
{
    const QByteArrayView bytes(m_bytes.data(), qstrnlen(m_bytes.data(), ZELK_BUFFER_SIZE));
    return bytes == m_givenBytes ? m_given : DecodeEither(bytes);
}

PluginList::PluginList(const QStringList& texts) : m_given(texts.mid(0, ZELK_LIST_SIZE))
{
    for (const QString& text : m_given) {
        m_kept += text.toUtf8();
        m_list.items[m_list.count++] = m_kept.constLast().constData();
    }
}

QStringList PluginList::Texts() const
{
    QStringList texts;
    for (int index = 0; index < std::min<int>(m_list.count, ZELK_LIST_SIZE); ++index) {
        const bool untouched = index < m_kept.size() && m_list.items[index] == m_kept[index].constData();
        texts += untouched ? m_given[index] : DecodeEither(m_list.items[index]);
    }
    return texts;
}

PluginCall::PluginCall(void* function, const char* name, std::span<const PluginText> givenTexts,
                       std::span<const std::intptr_t> givenValues)
    : values(givenValues.begin(), givenValues.end()), m_function(function), m_name(name),
      m_kept(givenTexts.begin(), givenTexts.end())
{
    for (const PluginText& text : m_kept)
        texts.append(text.Address());
    while (texts.size() < LeastPlaces)
        texts.append(nullptr);
    while (values.size() < LeastPlaces)
        values.append(0);
}

void PluginCall::AddJobs(CProject& project, std::uint32_t except) const
{
    project.run.jobs.Set(Flags<ProjectJob>::FromRaw(requests & ~except));
}

void PluginCall::LendJobs(const CProject& project)
{
    requests = m_lentJobs = project.run.jobs.Raw();
}

void PluginCall::TakeJobsBack(CProject& project) const
{
    project.run.jobs.Set(Flags<ProjectJob>::FromRaw(requests & ~m_lentJobs));
    project.run.jobs.Clear(Flags<ProjectJob>::FromRaw(m_lentJobs & ~requests));
}

void PluginCall::ProcessPluginRequests(CProject* target, int device) const
{
    if (requests & ZELK_CALL_TEMPLATE)
        PostCommand({.code = MF_CMD_PLUGIN_TEMPLATE, .value = Value()});
    if (requests & ZELK_NEW_PROJECT)
        Connected<ProgramControl>().PostNewProject();
    const std::shared_ptr<CProject> named = requests & ZELK_START_PROJECT ? FindByBaseName(Text()) : nullptr;
    if (named) {
        PostCommand({.code = MF_CMD_START_PROJECT, .value = Value(), .projectGuid = named->settings.guid});
        target = named.get();
    }
    if (requests & ZELK_CLOSE_PROGRAM)
        Connected<ProgramControl>().PostQuietExit();
    if ((requests & ZELK_DISCARD_SCAN) && device >= 0)
        DiscardScansOf(device);
    // Saving is a job too, and so is left to the GUI thread.
    if (target)
        AddJobs(*target, ProgramRequests);
}

QString PluginCall::Text(int index) const
{
    return DecodeEither(texts[index]);
}
