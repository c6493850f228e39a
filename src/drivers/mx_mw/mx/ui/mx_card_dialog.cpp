#include "drivers/mx_mw/mx/ui/mx_card_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/ui/device_dialog.h"
#include "drivers/mx_mw/mx/mx_driver.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/mx/ui/texts.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"

DialogMXCard::DialogMXCard(int deviceIndex, MXDeviceConfig::Card& card, bool isOpen)
    : XDialog("Memory card settings..."), m_device(deviceIndex)
{
    Form settings = Body().Group("Backup");
    const auto backup = settings.Check(IdBackup, "Activate backup", card.backup);
    settings.Radios("Write mode:", card.writeMode, {{IdOnce, "Once"}, {IdCyclic, "Cyclic"}}, Qt::Horizontal)
        .EnabledIf(backup);
    Form state = Body().Group("Memory card");
    m_status = state.Display(IdStatus, "Card status:", "---");
    m_size = state.Display(IdSize, "Card total size:", "---");
    m_free = state.Display(IdFree, "Card free size:", "---");
    m_format = AddButton(IdFormat, "Format card...", [this] { FormatCard(); });
    m_format->setEnabled(false);
    if (isOpen)
        ShowCardStatus();
}

void DialogMXCard::ShowCardStatus()
{
    constexpr int Present = 0x1;
    constexpr int Usable = 0x2;
    constexpr double KilobytesPerMegabyte = 1024;
    const auto inMegabytes = [](int kilobytes) { return Format("%1.1f MB", kilobytes / KilobytesPerMegabyte); };
    ZelkMxStatus status{};
    if (!MXUnit::Of(m_device).Call(&ZelkMxFunctions::getStatus, &status))
        return;
    const bool isPresent = (status.card & Present) != 0;
    const bool isUsable = isPresent && (status.card & Usable) != 0;
    m_status->setText(LoadResourceText(isUsable ? text::Ok : isPresent ? text::CardNotUsable : text::NoCardAvailable));
    m_size->setText(isUsable ? inMegabytes(status.cardSize) : "---");
    m_free->setText(isUsable ? inMegabytes(status.cardFree) : "---");
    m_format->setEnabled(isPresent);
}

void DialogMXCard::FormatCard()
{
    if (AskQuestion(text::CardWillBeErased) != REQ_CONFIRMED || !IsStillFree(m_device))
        return;
    const bool isFormatted = [this] {
        const WaitCursor waitCursor;
        return MXUnit::Of(m_device).Call(&ZelkMxFunctions::formatCard);
    }();
    ServiceMessage(isFormatted ? text::CardFormatted : text::OperationFailed);
    ShowCardStatus();
}

void EditMXCard(int deviceIndex)
{
    std::optional<OpenedDevice> opened;
    if (CheckDeviceCommunication(deviceIndex, TestReport::OnFailure))
        opened.emplace(deviceIndex);
    DialogMXCard dialog(deviceIndex, MXDriver::SettingsOf(GetDevice(deviceIndex)).card, opened && *opened);
    if (dialog.DoModal() == IdOk)
        SaveCfgFile();
}
