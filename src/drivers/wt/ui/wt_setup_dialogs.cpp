#include "drivers/wt/ui/wt_setup_dialogs.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/setup_data.h"
#include "drivers/wt/texts.h"
#include "drivers/wt/ui/wt1600_list_ctrl.h"
#include "drivers/wt/wt_models.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/texts.h"
#include "toolkit/forms/form_table.h"
#include "toolkit/style/icons.h"

namespace {

using enum DeviceType;

constexpr QSize SizeForItems(430, 560);

/// Tells the user when it fails.
bool Store(const DriverCall& call, const QString& path, const QByteArray& data)
{
    const bool stored = WriteDeviceSetupFile(path, call.block.deviceType, data);
    if (!stored)
        ShowMessage(Format("%s\n%s", text::OperationFailed, path));
    return stored;
}

/// Stores it where the user wants it, which then is its path.
bool StoreCopy(const DriverCall& call, QString& path, const QByteArray& data)
{
    const QString chosen = call.device.lockedSetup.isEmpty() ? GetDeviceFileFilter(call.index, SetupPurpose::Save)
                                                             : call.device.lockedSetup;
    if (chosen.isEmpty() || !Store(call, chosen, data))
        return false;
    path = chosen;
    return true;
}

std::vector<ChoiceItem> FunctionItems(DeviceType type)
{
    std::vector<ChoiceItem> items;
    const auto add = [&items](int firstCode, std::initializer_list<const char*> names) {
        for (const char* const name : names)
            items.emplace_back(name, firstCode++);
    };
    add(0, {"OFF", "Volt (V)", "Current (A)", "Power (W)", "Reactive power (var)", "Apparent power (VA)",
            "Power factor (PF)", "Input voltage frequency (V Hz)", "Input current frequency (A Hz)", "Watt-hour (Wh)",
            "Ampere-hour (Ah)", "Phase angle (deg)"});
    if (IsAnyTypeOf(type, {WT210, WT230}))
        add(12, {"Peak voltage (V)", "Peak current (A)", "Computation"});
    add(15, {"Integration time"});
    add(24, {"Positive watt-hour (Wh+)", "Negative watt-hour (Wh-)", "Positive ampere-hour (Ah+)",
             "Negative ampere-hour (Ah-)"});
    return items;
}

bool EditItems(const DriverCall& call, const QByteArray& data, bool readOnly)
{
    WTItemSetupFile setup(call.block.deviceType, data);
    DialogWT1600Setup dialog(setup, call, readOnly);
    while (dialog.DoModal() == IdOk) {
        call.block.fileName = dialog.FilePath();
        if (Store(call, call.block.fileName, setup.Data()))
            return true;
    }
    return false;
}

bool EditFunctions(const DriverCall& call, const QByteArray& data, bool readOnly)
{
    WTChannelFunctions setup = WTChannelFunctions::Parse(data);
    WTSetupDialog dialog(setup, call, readOnly);
    while (dialog.DoModal() == IdOk) {
        if (Store(call, call.block.fileName, setup.head + setup.Lines()))
            return true;
    }
    return false;
}

/// False when nothing was saved.
bool WTEditSetup(const DriverCall& call)
{
    DeviceCommandBlock& block = call.block;
    if (block.fileName.isEmpty()) {
        block.deviceType = call.device.type;
        block.fileName = GetDeviceFileFilter(call.index, SetupPurpose::Edit);
    }
    const std::optional<QByteArray> data =
        block.fileName.isEmpty() ? std::nullopt : ReadSetupData(block.fileName, block.deviceType);
    if (!data)
        return false;
    const bool readOnly = static_cast<DeviceDialogMode>(block.parameter) != DeviceDialogMode::Full;
    return (IsNewerWT(block.deviceType) ? EditItems : EditFunctions)(call, *data, readOnly);
}

} // namespace

DialogWT1600Setup::DialogWT1600Setup(WTItemSetupFile& setup, const DriverCall& call, bool readOnly)
    : m_setup(setup), m_call(call), m_path(call.block.fileName)
{
    SetCaption();
    SetInitialSize(SizeForItems.width(), SizeForItems.height());
    Body().Add(IdList, new WT1600ListCtrl(setup, readOnly));
    OkButton()->setText("Save");
    OkButton()->setIcon(NamedIcon("document-save"));
    OkButton().SetVisible(!readOnly);
    if (!readOnly)
        AddButton(IdSaveAs, "Save as...", [this] { OnSaveAs(); });
}

void DialogWT1600Setup::SetCaption()
{
    const QString kind = LoadResourceText(m_setup.IsList() ? text::HarmonicSetup : text::GridStandard);
    setWindowTitle(Format("%s %s (%s) : %s", GetDeviceTypeName(m_call.block.deviceType), text::SetupLabel, kind,
                          GetFileBaseName(m_path)));
}

void DialogWT1600Setup::OnSaveAs()
{
    if (StoreCopy(m_call, m_path, m_setup.Data()))
        SetCaption();
}

WTChannelFunctions WTChannelFunctions::Parse(const QByteArray& data)
{
    WTChannelFunctions functions;
    std::size_t row = 0;
    bool inHead = true;
    for (const QByteArray& line : data.split('\n')) {
        inHead = inHead && !line.startsWith("OF");
        if (inHead)
            functions.head += line + '\n';
        else if (const qsizetype comma = line.indexOf(','); row < functions.rows.size() && comma >= 0) {
            ScanNumbers(QByteArrayView(line).sliced(comma + 1), functions.rows[row].function,
                        functions.rows[row].element);
            ++row;
        }
    }
    // Behind the last line end there is no further line.
    if (inHead)
        functions.head.chop(1);
    return functions;
}

QByteArray WTChannelFunctions::Lines() const
{
    QByteArray lines;
    for (int channel = 1; const Row& row : rows)
        lines += FormatBytes("OF%d,%d,%d\r\n", channel++, row.function, row.element);
    return lines;
}

WTSetupDialog::WTSetupDialog(WTChannelFunctions& setup, const DriverCall& call, bool readOnly)
    : XDialog("WT channel setup"), m_setup(setup), m_call(call)
{
    const DeviceType type = call.block.deviceType;
    const std::vector<ChoiceItem> functions = FunctionItems(type);
    const std::vector<ChoiceItem> elements = NumberItems(1, 4);
    const bool hasElements = !IsAnyTypeOf(type, {WT110, WT200, WT210});
    FormTable table(*this, Body(), {"", "Function", LoadResourceText(text::PowerMeterElement)});
    for (int channel = 0; channel < WTChannelFunctions::ChannelCount; ++channel) {
        table.Cell(channel, 0).Label(Format("%d:", channel + 1));
        table.Cell(channel, 1)
            .ChoiceOfValues(FunctionIds[channel], {}, setup.rows[channel].function, functions)
            .SetEnabled(!readOnly);
        table.Cell(channel, 2)
            .ChoiceOfValues(ElementIds[channel], {}, setup.rows[channel].element, elements)
            .SetEnabled(!readOnly && hasElements);
    }
    OkButton()->setText("Save");
    OkButton()->setIcon(NamedIcon("document-save"));
    OkButton().SetVisible(!readOnly);
    if (readOnly)
        return;
    AddButton(IdSaveAs, "SaveAs", [this] { OnSaveAs(); });
    AddButton(IdSendRanges, "Send range settings", [this] { SendRanges(); });
}

void WTSetupDialog::OnSaveAs()
{
    if (SaveFields())
        StoreCopy(m_call, m_call.block.fileName, m_setup.head + m_setup.Lines());
}

void WTSetupDialog::SendRanges()
{
    const QString path = ReceivedSetupPath();
    if (!SaveFields())
        return;
    if (!WriteWholeFile(path, m_setup.Lines()) || SendSetupFileToDevice(path, m_call.index) == TransferResult::Failed)
        ServiceMessage(text::DeviceNotReady);
}

void RegisterWTDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT,
                         {DPM2531, WT110, WT130, WT200, WT210, WT230, WT1010, WT1030, WT1030M, WT2010, WT2030, WT1600,
                          WT3000, WT500, WT1800, WT310, WT330, WT5000},
                         WTEditSetup);
}
