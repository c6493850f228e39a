#include "features/automation/ui/tron_server.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/system/gui_call.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/program/settings.h"
#include "features/automation/tron_call.h"
#include "workbench/main/graph_window_options.h"
#include "workbench/main/window_openers.h"

#include <QApplication>
#include <QFileInfo>
#include <QScopedValueRollback>
#include <QTimer>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusConnectionInterface>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusVirtualObject>

#include <deque>

namespace {

constexpr char BusName[] = "Tron.ZELK"; // also of the interface
constexpr char ObjectPath[] = "/Tron";

bool OpenTrendWindow(TronCall& call)
{
    constexpr int AlwaysNew = 0x1;
    constexpr int Recorded = 0x2;
    const std::shared_ptr<CProject> project = call.Project();
    if (!project)
        return true;
    GraphSettings settings;
    settings.displayFlags.Assign(GraphDisplayFlag::FastDisplay, Settings()->display.fastDisplay);
    const bool online = !(call.Int("flags") & Recorded) && call.Double("from") <= 1;
    if (!online) {
        UpdateDataFileInfo(*project);
        settings.start = call.Double("from");
        settings.end = call.Double("to");
        settings.timeRangeMode = project->settings.autoFile.IsOn();
    }
    // A window that is open shows another range.
    const bool reuses = online && !(call.Int("flags") & AlwaysNew);
    if (online ? IsRunningAnywhere(*project) : project->HasRecordedData())
        OpenProjectWindow(*project, online ? WindowKind::Trend : WindowKind::Graph,
                          reuses ? WindowReuse::BringBack : WindowReuse::AlwaysNew,
                          GraphWindowOptions{.settings = settings});
    return true;
}

std::vector<TronMethod> AllMethods()
{
    std::vector<TronMethod> all{{"OpenTrendWindow", "project:s flags:i from:d to:d", "", OpenTrendWindow}};
    for (const TronMethods table :
         {TronProgramMethods(), TronProjectMethods(), TronValueMethods(), TronBatchMethods(), TronCommandMethods()})
        all.insert(all.end(), table.begin(), table.end());
    return all;
}

QString ArgumentsXml(const char* parameters, const char* direction)
{
    QString xml;
    for (const TronParameter& parameter : ParseTronParameters(parameters))
        xml += Format("      <arg name=\"%s\" type=\"%s\" direction=\"%s\"/>\n", parameter.name, parameter.type,
                      direction);
    return xml;
}

/// Asked for a bus that is not there, the library would start one.
bool HasSessionBus()
{
    return !qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS") ||
           QFileInfo::exists(qEnvironmentVariable("XDG_RUNTIME_DIR") + "/bus");
}

class Tron final : public QDBusVirtualObject, public std::enable_shared_from_this<Tron> {
public:
    Tron()
    {
        m_look.setSingleShot(true);
        m_look.callOnTimeout([this] { ServeWaiting(); });
    }

    ~Tron() override
    {
        m_bus.unregisterObject(ObjectPath);
        QDBusConnection::disconnectFromBus(BusName);
    }

    bool Register()
    {
        return m_bus.isConnected() && m_bus.registerVirtualObject(ObjectPath, this) && m_bus.registerService(BusName);
    }

    QString introspect(const QString&) const override { return TronInterfaceXml(); }

    bool handleMessage(const QDBusMessage& message, const QDBusConnection&) override
    {
        if (!message.interface().isEmpty() && message.interface() != BusName)
            return false;
        // The bus's own thread may be the caller.
        message.setDelayedReply(true);
        PostToGuiThread(*this, [this, message] { Serve(message); });
        return true;
    }

private:
    struct Request {
        QDBusMessage message;
        const TronMethod* method;     ///< null for an unknown one
        std::optional<TronCall> call; ///< nothing when the arguments do not fit
    };

    void Serve(const QDBusMessage& message)
    {
        if (IsOwnUser(message.service()))
            m_waiting.push_back(Read(message));
        else
            m_bus.send(
                message.createErrorReply(QDBusError::AccessDenied, "Only the user who runs the program may call it."));
        ServeWaiting();
    }

    /// One at a time, although a method may handle events while it waits. Only when a box has opened since, the others
    /// have their turn: the user may be away.
    void ServeWaiting()
    {
        constexpr std::chrono::milliseconds LookAgain{50};
        const std::shared_ptr<Tron> keepAlive = shared_from_this();
        const QWidget* const box = QApplication::activeModalWidget();
        if (!m_serving || (box && box != m_boxBefore)) {
            const QScopedValueRollback guard(m_serving, true);
            const QScopedValueRollback known(m_boxBefore, box);
            while (std::optional<Request> request = TakeReady())
                m_bus.send(Answer(*request));
        }
        if (!m_waiting.empty())
            m_look.start(LookAgain);
    }

    std::optional<Request> TakeReady()
    {
        const auto next = std::ranges::find_if(
            m_waiting, [](Request& request) { return !request.call || request.call->IsReady(*request.method); });
        if (next == m_waiting.end())
            return std::nullopt;
        Request request = std::move(*next);
        m_waiting.erase(next);
        return request;
    }

    Request Read(const QDBusMessage& message) const
    {
        const auto method =
            std::ranges::find_if(m_methods, [&](const TronMethod& known) { return message.member() == known.name; });
        if (method == m_methods.end())
            return {message, nullptr, std::nullopt};
        return {message, &*method, TronCall::Read(*method, message.arguments())};
    }

    bool IsOwnUser(const QString& sender) const
    {
        const QDBusReply<uint> caller = m_bus.interface()->serviceUid(sender);
        const QDBusReply<uint> own = m_bus.interface()->serviceUid(m_bus.baseService());
        return caller.isValid() && own.isValid() && caller.value() == own.value();
    }

    static QDBusMessage Answer(Request& request)
    {
        auto& [message, method, call] = request;
        if (!method)
            return message.createErrorReply(QDBusError::UnknownMethod, message.member());
        if (!call)
            return message.createErrorReply(QDBusError::InvalidArgs, Format("%s(%s)", method->name, method->inputs));
        return message.createReply(call->Run(*method));
    }

    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, BusName);
    const std::vector<TronMethod> m_methods = AllMethods();
    std::deque<Request> m_waiting;
    QTimer m_look;
    bool m_serving = false;
    const QWidget* m_boxBefore = nullptr; ///< that was open when the call began; only compared
};

} // namespace

QString TronInterfaceXml()
{
    QString xml = Format("  <interface name=\"%s\">\n", BusName);
    for (const TronMethod& method : AllMethods()) {
        xml += Format("    <method name=\"%s\">\n", method.name) + ArgumentsXml(method.inputs, "in") +
               ArgumentsXml("result:i", "out") + ArgumentsXml(method.outputs, "out") + "    </method>\n";
    }
    return xml + "  </interface>\n";
}

std::shared_ptr<void> RegisterTronServer()
{
    const auto server = HasSessionBus() ? std::make_shared<Tron>() : nullptr;
    if (server && server->Register())
        return server;
    WriteTrace("No session bus, or the name is taken", "Tron");
    return nullptr;
}
