#include "features/plugins/plugin.h"

#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/plugins/project_facts.h"

#include <cstdio>

void Plugin::LoadLibraries()
{
    m_library.CustomDllInit(Startup()->customLibrary);
    ReloadFunctionLibraries();
    m_functions.RunStartupFunctions(Settings()->dllSlots, FunctionLibraries::Moment::Startup);
}

void Plugin::ReloadFunctionLibraries()
{
    m_functions.LoadFunctionDLLs(Settings()->dllSlots);
}

void Plugin::FreeLibraries()
{
    m_functions.RunStartupFunctions(Settings()->dllSlots, FunctionLibraries::Moment::Shutdown);
    m_functions = {};
    m_library.CleanUp();
}

void Plugin::ZELKLogin(const QString& userName, const QString& userId)
{
    m_library.Call("ZELKLogin", {userName, userId}).Ask(nullptr);
}

void Plugin::Template(int parameter)
{
    m_library.Call("Template", {GetProgramFolders().projects, Settings()->folders.templates}, {parameter}).Ask(nullptr);
}

std::optional<QString> Plugin::IndicatorText()
{
    PluginBuffer buffer;
    return m_library.Call("IndicatorText", {buffer}).Run() ? std::optional(buffer.Text()) : std::nullopt;
}

void Plugin::CTStart()
{
    m_library.Call("CTStart").Ask(GetActiveProject().get());
}

bool Plugin::CTStartEnable()
{
    std::int32_t enable = 0;
    return m_library.Call("CTStartEnable").Ask(GetActiveProject().get(), &enable) && enable != 0;
}

QStringList Plugin::AppendExtrasMenu()
{
    PluginBuffer buffer;
    PluginList items;
    return m_library.Call("AppendExtrasMenu", {buffer}).Run(items.Address()) ? items.Texts() : QStringList();
}

void Plugin::ExtrasMenuItem(CProject* active, int item)
{
    constexpr int NumberWithoutUnit = 3;
    if (!active) {
        m_library.Call("ExtrasMenuItem", {Text::Path(nullptr)}).Run(item);
        return;
    }
    const BatchLink& unit = active->batch;
    m_library
        .Call("ExtrasMenuItem", {Text::Path(active), Text::Guid(active), BatchTextOf(*active)},
              {ModeOf(*active), unit.linked, unit.unitIndex, unit.linked ? BatchNumberOf(*active) : NumberWithoutUnit,
               active->channels.Count(), OriginOf(*active)})
        .RunForJobs(*active, item);
}

bool Plugin::DLLExtrasEnableMenuItem(CProject* active, int item)
{
    const BatchLink unit = active ? active->batch : BatchLink();
    PluginCall call = m_library.Call(
        "DLLExtrasEnableMenuItem", {Text::Path(active), Text::Guid(active)},
        {active ? ModeOf(*active) : 0, unit.linked, unit.unitIndex, active ? OriginOf(*active) : 0, item});
    return !call.Ask(active) || call.Value() != 0;
}

// Scripts and other programs

QString Plugin::DLLScriptCommand(CProject* project, const QString& command)
{
    PluginCall call = m_library.Call("DLLScriptCommand", {Text::Path(project), command});
    if (!call.Ask(project))
        return command;
    WriteTrace(call.Text(), "DLLScript");
    return call.Text();
}

void Plugin::DLLUniversalInput(QWidget* dialog, std::span<const int> items)
{
    std::vector<std::intptr_t> values{std::ssize(items)};
    values.insert(values.end(), items.begin(), items.end());
    if (!items.empty())
        m_library.CallWithLists("DLLUniversalInput", std::array{Text(dialog)}, values).Ask(nullptr);
}

bool Plugin::DLLECS(const QByteArray& text, int number)
{
    return m_library.Call("DLLECS", {text}, {number}).Ask(nullptr);
}

QByteArray Plugin::DLLExport(CProject& project)
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(m_library.Has("DLLExport") ? std::tmpfile() : nullptr,
                                                               std::fclose);
    if (!file)
        return {};
    const bool isBatch = project.settings.origin == ProjectOrigin::BatchFile;
    m_library
        .Call("DLLExport", {Text::Path(&project), isBatch ? Text(BatchTextOf(project)) : Text()},
              {reinterpret_cast<std::intptr_t>(file.get())})
        .Ask(&project);
    std::rewind(file.get());
    QByteArray lines;
    for (int byte = 0; (byte = std::fgetc(file.get())) != EOF;)
        lines += static_cast<char>(byte);
    return lines;
}

void Plugin::ClientMonitoringStarted(CProject& project)
{
    m_library
        .Call("ClientMonitoringStarted", {Text::Path(&project), Text::Guid(&project)},
              {ModeOf(project), project.channels.Count()})
        .Run();
}

void Plugin::ClientMonitoringStopped(CProject& project)
{
    m_library.Call("ClientMonitoringStopped", {Text::Path(&project), Text::Guid(&project)}, {ModeOf(project)}).Run();
}

std::optional<QByteArray> Plugin::DataToClient(CProject& project)
{
    PluginCall call = m_library.Call("DataToClient", {Text::Path(&project)}, {ModeOf(project)});
    return call.Run() ? std::optional(QByteArray(call.texts[0])) : std::nullopt;
}

void Plugin::DataFromServer(CProject& project, const QByteArray& text, int number)
{
    m_library.Call("DataFromServer", {Text::Path(&project), text, Text::Guid(&project)}, {ModeOf(project), number})
        .Run();
}

// Charts and images

std::optional<int> Plugin::DLLCheckDataFile(CProject& project, const QString& file)
{
    PluginCall call = m_library.Call("DLLCheckDataFile", {Text::Path(&project), file}, {ModeOf(project)});
    if (!call.Exists())
        return std::nullopt;
    return call.Run() ? call.Value() : 1;
}

std::optional<PluginCursorButton> Plugin::DLLGetCursorButtonHandling(CProject& project, int button)
{
    PluginCall call = m_library.Call("DLLGetCursorButtonHandling", {Text::Path(&project), Text::Guid(&project)},
                                     {ModeOf(project), button});
    if (!call.Run())
        return std::nullopt;
    return PluginCursorButton{call.Value(), call.Text()};
}

void Plugin::DLLCursorButton(CProject& project, int button, TimeValue firstCursor, TimeValue secondCursor)
{
    m_library
        .Call("DLLCursorButton", {Text::Path(&project), Text::Guid(&project), &firstCursor, &secondCursor},
              {ModeOf(project), button, project.channels.Count()})
        .Run();
}

void Plugin::DLLDraw(QPainter& painter, int kind, std::span<const int> chartNumbers, bool printing)
{
    constexpr int NumbersAmongValues = 5;
    const auto count = static_cast<std::int32_t>(chartNumbers.size());
    PluginCall call = m_library.Call("DLLDraw", {&painter, chartNumbers.data(), &count}, {kind});
    std::ranges::copy(chartNumbers.first(std::min(count, NumbersAmongValues)), call.values.begin() + 1);
    call.values[NumbersAmongValues + 1] = printing;
    call.Ask(nullptr);
}

void Plugin::DLLDrawOptions(std::span<int, 3> options)
{
    PluginCall call = m_library.Call("DLLDrawOptions", {}, {options[0], options[1], options[2]});
    if (call.Run())
        std::ranges::copy(std::array{call.Value(0), call.Value(1), call.Value(2)}, options.begin());
}

std::optional<QString> Plugin::DLLTVDrawCmd(std::span<const int, 3> numbers)
{
    PluginCall call = m_library.Call("DLLTVDrawCmd", {}, {numbers[0], numbers[1], numbers[2]});
    return call.Ask(nullptr) ? std::optional(call.Text()) : std::nullopt;
}

std::optional<PluginProfile> Plugin::DLLGetTVPInfo(CProject* project, std::span<const float> samples)
{
    PluginCall call =
        m_library.Call("DLLGetTVPInfo", {project ? Text::Path(project) : Text(), Text::Guid(project), samples.data()},
                       {project ? ModeOf(*project) : 0, project ? OriginOf(*project) : 0, std::ssize(samples)});
    if (!call.Run() || !call.texts[2] || call.Value() < 0)
        return std::nullopt;
    const auto* points = reinterpret_cast<const float*>(call.texts[2]);
    const std::size_t count =
        points == samples.data() ? std::min<std::size_t>(call.Value(), samples.size()) : call.Value();
    const PluginProfile profile{{points, points + count}, call.Value(1)};
    for (const float point : profile.points)
        WriteTrace(QString::number(point), "GetTVP");
    return profile;
}
