#include "features/remote/central/ui/dialog_krs_settings.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "features/remote/central/texts.h"

namespace {

constexpr int LastPort = 65535;
constexpr int DialogWidth = 480;

} // namespace

DialogKRSSettings::DialogKRSSettings(LocalKRSSettings& settings) : XDialog("KRS settings")
{
    SetInitialSize(DialogWidth);
    Form form = Body();
    form.Label("Path to KRS.exe:");
    form.Display(IdProgramPath, {}, settings.programPath);
    form.Label("Data path (Must be accessible by the service, use UNC path):");
    form.Edit(IdDataPath, {}, settings.dataPath);
    form.Number(IdPort, "TCP/IP communication port:", settings.port).Range(0, LastPort);
    OkButton()->setText("Change");
}

void EditLocalKRSSettings(const KRSMailbox& mailbox)
{
    if (!mailbox.AskForSettings())
        return ServiceMessage(text::CentralServerNotInstalled);
    const std::optional<LocalKRSSettings> old = [&] {
        const WaitCursor wait;
        return mailbox.AwaitSettings();
    }();
    if (!old)
        return;

    LocalKRSSettings settings = *old;
    DialogKRSSettings(settings).DoModal();
    if (!mailbox.SendSettings(settings))
        return ServiceMessage(text::OperationFailed);
    if (settings.port != old->port || settings.dataPath != old->dataPath) {
        TheAuditTrail().LogAction(
            AuditAction::CentralServerChanged, {},
            {Format("Port: %d (%d), data path: %s (%s)", settings.port, old->port, settings.dataPath, old->dataPath)});
    }
}
