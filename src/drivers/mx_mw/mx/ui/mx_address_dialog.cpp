#include "drivers/mx_mw/mx/ui/mx_address_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/identifiers.h"
#include "common/texts.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/mx/ui/texts.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/lists/dialogs/list_view_selection.h"
#include "toolkit/style/icons.h"

#include <QScopeGuard>

namespace {

constexpr std::uint32_t SearchPort = 34322;

/// Hands the answer of each unit in the network to `take` until that returns true. GUI thread.
void AskAllUnits(const std::function<bool(const ZelkMxFoundUnit&)>& take)
{
    const ZelkMxSearchFunctions* const search = MXSearchFunctions();
    if (!search || search->open(SearchPort) != 0)
        return;
    const auto close = qScopeGuard([search] { search->close(); });
    search->query();
    for (ZelkMxFoundUnit answer{}; search->takeAnswer(&answer) == 0; PumpOneMessage()) {
        if (take(answer))
            return;
    }
}

std::vector<ZelkMxFoundUnit> FindUnits()
{
    const MessageWindow window(text::ZelkMessage, text::ScanningNetwork);
    std::vector<ZelkMxFoundUnit> units;
    AskAllUnits([&units](const ZelkMxFoundUnit& answer) {
        const auto isSame = [&](const ZelkMxFoundUnit& unit) { return MXText(unit.serial) == MXText(answer.serial); };
        if (std::ranges::none_of(units, isSame))
            units.push_back(answer);
        return false;
    });
    return units;
}

std::optional<ZelkMxFoundUnit> ChooseUnit()
{
    const std::vector<ZelkMxFoundUnit> units = FindUnits();
    if (units.empty())
        ServiceMessage(text::NoMXFound);
    if (units.size() <= 1)
        return units.empty() ? std::nullopt : std::optional(units.front());
    XLVSelectionDialog dialog(text::SelectMXForAddress);
    dialog.images = {NamedIcon(GetDevicePictureName(DeviceType::MX100))};
    for (const ZelkMxFoundUnit& unit : units)
        dialog.entries.push_back({{MXText(unit.serial) + '\n' + FormatIpAddress(unit.address)}});
    return dialog.DoModal() == IdOk && dialog.chosenEntry >= 0 ? std::optional(units.at(dialog.chosenEntry))
                                                               : std::nullopt;
}

} // namespace

DialogMXIPSetting::DialogMXIPSetting(const ZelkMxFoundUnit& unit)
    : XDialog("MX IP settings"), m_unit(unit), m_address(FormatIpAddress(unit.address)),
      m_netMask(FormatIpAddress(unit.netMask)), m_gateway(FormatIpAddress(unit.gateway))
{
    Body().Display(IdOwnAddresses, "IP address of this computer:", GetLocalIpAddresses().join('\n'));
    Body().Display(IdSerialNumber, "Serial number of MX:", MXText(unit.serial));
    Body().IpAddress(IdAddress, "IP address of MX:", m_address);
    Body().IpAddress(IdNetMask, "Net mask:", m_netMask);
    Body().IpAddress(IdGateway, "Gateway:", m_gateway);
    AddButton(IdSetAddress, "Set address", [this] { SetAddress(); });
    OkButton()->setText("Use address");
    OkButton()->hide();
    CancelButton()->setText("Close");
}

void DialogMXIPSetting::SetAddress()
{
    if (!SaveFields())
        return;
    const bool isTaken = [this] {
        const WaitCursor waitCursor;
        const ZelkMxFoundUnit wanted{.address = ParseIpAddress(m_address),
                                     .netMask = ParseIpAddress(m_netMask),
                                     .gateway = ParseIpAddress(m_gateway),
                                     .port = MXUnit::Port};
        bool taken = false;
        AskAllUnits([&](const ZelkMxFoundUnit& answer) {
            taken = MXText(answer.serial) == MXText(m_unit.serial) &&
                    MXSearchFunctions()->setNetwork(&answer, &wanted) == 0;
            return taken;
        });
        return taken;
    }();
    if (!isTaken)
        return ServiceMessage(text::OperationFailed);
    m_unitAddress = m_address;
    OkButton()->show();
}

std::optional<QString> ProgramMXAddress()
{
    const std::optional<ZelkMxFoundUnit> unit = LoadMXLibraries() ? ChooseUnit() : std::nullopt;
    if (!unit)
        return std::nullopt;
    DialogMXIPSetting dialog(*unit);
    return dialog.DoModal() == IdOk ? std::optional(dialog.UnitAddress()) : std::nullopt;
}
