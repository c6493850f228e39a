#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "common/format.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"

namespace {

enum : int {
    IdPort = 3866,
    IdTimeout = 4183,
    IdServiceNote = 3193,
    IdServerNote = 2859,
    IdClientNote = 2860,
    IdList = 4049,
    IdHistory = 3203,
    IdUpdateTime = 4154,
    IdFirstSearchPath = 3701,
    IdFirstBrowse = 4303
};

enum Column : int {
    Computer = SettingsList::ConnectColumn + 1,
    OriginalPath,
    ReplacementPath
};

constexpr int VisibleRows = 7;
constexpr int FewestScans = 5;
constexpr int MostScans = 100000;
constexpr int ScanDigits = 6;
constexpr int LongestUpdateSeconds = 100000;
constexpr int UpdateDigits = 5;

bool ConnectsToServers()
{
    return !IsDataAcquisitionServer() || IsMasterControlOn();
}

class ConfigZServPage : public ConfigPage {
public:
    explicit ConfigZServPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("ZServ", sheetOutcome, text::TopicZServSettings.id)
    {
        AddBasics(Body().Group("Basic connection settings for clients and server:"));
        AddServerList();

        Form transmission = Body().Group("Data transmission settings:");
        transmission.VisibleIf([] { return ConnectsToServers() || RunsBesideService(); });
        transmission.Number(IdHistory, "Number of data scans for trend history (<=100000):", config.remote.historyScans)
            .Range(FewestScans, MostScans)
            .MaxLength(ScanDigits);
        transmission
            .Number(IdUpdateTime,
                    "Fastest update time [s]    (0 = sample rate of project):", config.remote.updateSeconds)
            .Range(0, LongestUpdateSeconds)
            .MaxLength(UpdateDigits);

        Form paths = Body().Group("Search pathes to original projects:").VisibleIf(ConnectsToServers);
        for (int index = 0; index < RemoteSettings::SearchPathCount; ++index)
            AddFolderField(paths, IdFirstSearchPath + index, IdFirstBrowse + index, {},
                           config.remote.searchPaths[index]);
        if (!ConnectsToServers())
            Body().Stretch();
    }

private:
    void AddBasics(Form form)
    {
        Form row = form.Row();
        row.Number(IdPort, "Server port:", config.remote.port).SetEnabled(!RunsBesideService());
        row.Number(IdTimeout, "Timeout:", config.remote.timeoutSeconds).Unit("s");
        row.Stretch();
        form.Label("Port cannot be changed while service is running", IdServiceNote).VisibleIf(RunsBesideService);
        form.Label("The port is installed on this computer. The clients must use this port number in their "
                   "configuration to be able to connect to the server (data acquisition computer)",
                   IdServerNote)
            .SetVisible(!ConnectsToServers());
        form
            .Label(Format(
                "The server listens at the address %s, which the start-up key #LISTEN: sets. At 127.0.0.1 only "
                "this computer and SSH tunnels to it reach the port. The link has no login: at any other address, "
                "whoever reaches the port can read, change, start and stop all projects, whatever the user rights say.",
                Startup()->listenAddress))
            .SetVisible(IsDataAcquisitionServer());
        form.Label("Enter the port number, which has been defined on the server.", IdClientNote)
            .VisibleIf(ConnectsToServers);
    }

    void AddServerList()
    {
        m_list = Body().Add(IdList, new SettingsList(VisibleRows)).VisibleIf(ConnectsToServers);
        m_list->AddConnectionColumns();
        m_list->AddColumn("Remote ZServ computer", 190);
        m_list->AddColumn("Original path", 120);
        m_list->AddColumn("Replacement path", 130);
        m_list->StretchColumn(OriginalPath);
        m_list->StretchColumn(ReplacementPath);
        const auto fill = [this] {
            for (const ZServConnection& server : config.remote.connections) {
                const int row = m_list->AddConnectionRow(server.enabled);
                m_list->SetEditableCell(row, Computer, server.computer);
                m_list->SetEditableCell(row, OriginalPath, server.originalPath);
                m_list->SetEditableCell(row, ReplacementPath, server.replacementPath);
            }
        };
        const auto store = [this] {
            for (int row = 0; ZServConnection & server : config.remote.connections) {
                server.computer = m_list->GetCellText(row, Computer);
                server.enabled = IsTicked(row) && !server.computer.isEmpty();
                server.originalPath = m_list->GetCellText(row, OriginalPath);
                server.replacementPath = m_list->GetCellText(row++, ReplacementPath);
            }
        };
        ExchangeList(*this, *m_list, fill, store);
    }

    bool IsTicked(int row) const { return m_list->IsCellChecked(row, SettingsList::ConnectColumn); }

    void OnPublish() override
    {
        if (config.remote.port != before.remote.port) {
            Connected<RemoteServer>().StopListener();
            Connected<RemoteServer>().StartListener();
        }
    }

    void OnCommit() override
    {
        for (int row = 0; row < m_list->GetItemCount(); ++row) {
            const ZServConnection& server = config.remote.connections[row];
            const ZServConnection& old = before.remote.connections[row];
            if (server.computer != old.computer || server.enabled != old.enabled)
                Connected<RemoteClient>().ReplaceServer(row);
            AuditSwitchedText(Format("(ZServ) Connect computer %d: %%s, %%s (%%s, %%s)", row + 1),
                              {IsTicked(row), server.computer}, {old.enabled, old.computer});
        }
        if (HasAudited())
            SetChangedMark();
        if (config.projects.onlineHistoryScans < config.remote.historyScans) {
            ShowMessage("The ZServ history value is greater than the project history value set in the project tab of "
                        "the ZELK settings.");
        }
    }

    Field<SettingsList> m_list;
};

} // namespace

void AddZServPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigZServPage>(sheet.outcome);
}
