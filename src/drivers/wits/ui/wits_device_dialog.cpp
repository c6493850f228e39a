#include "drivers/wits/ui/wits_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/wits/texts.h"
#include "drivers/wits/wits_driver.h"
#include "drivers/wits/wits_server.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/controls/x_tab_ctrl.h"
#include "toolkit/lists/dialogs/check_box_select.h"

namespace {

constexpr QSize ListSize(520, 240);
constexpr int NumberWidth = 8;
constexpr int LongestDataTimeout = 86400;
constexpr int ScanPeriodMilliseconds = 1000;
constexpr double ScanTimeout = 0.1;
constexpr int LongestLine = 200;
// Of a scan period, so that a system which never pauses does not hold up the window.
constexpr int MostLines = 200;
constexpr double LongestReading = 0.3;
constexpr int CodeLength = 4;

} // namespace

DialogWITSDevice::DialogWITSDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::WITS), deviceIndex), m_settings(WITSDriver::SettingsOf(device)),
      m_catalogue(WITSLoadItemCatalogue()), m_timer(new QTimer(this))
{
    const auto isIdle = [this] { return !m_isScanning; };
    m_settings.CompleteItems(m_catalogue);
    Form common = Body().Group("Common settings:").EnabledIf(isIdle);
    AddActiveCheck(common, IdActive);
    AddSpecifierCombo(common, IdSpecifier);
    AddCommentEdit(common, IdComment);
    AddConnection(Body().Group("Interface:").EnabledIf(isIdle));
    AddItems(Body().Group("Items:"));
    m_scanButton = AddButton(IdScan, text::WITSScanInterface, [this] { ToggleScan(); });
    m_scanButton.EnabledIf([this] { return CanScan(); }).VisibleIf([this] { return IsReadListVisible(); });
    OkButton().EnabledIf(isIdle);
    CancelButton().EnabledIf(isIdle);
    QObject::connect(m_timer, &QTimer::timeout, this, [this] { TakeScannedItems(); });
}

DialogWITSDevice::~DialogWITSDevice() = default;

void DialogWITSDevice::AddConnection(Form form)
{
    const Bound<int> position{
        [this] { return m_settings.mode == WITSMode::Server ? 0 : 1; },
        [this](int chosen) { m_settings.mode = chosen == 0 ? WITSMode::Server : WITSMode::Client; }};
    Form row = form.Row();
    m_modes = row.Radios({}, position, {{IdServer, "TCP/IP Server port:"}, {IdClient, "Client"}});
    m_modes.SetEnabled(!readOnly);
    Form fields = row.Column();
    fields.Number(IdPort, {}, m_settings.port).Range(1, WITSDeviceInfo::LastPort).Width(NumberWidth).EnabledIf([this] {
        return !readOnly && m_modes->Index() == 0;
    });
    AddInterfaceButton(fields, {});
    form.Number(IdDataTimeout, "Data timeout [s]:", m_settings.dataTimeout)
        .Range(1, LongestDataTimeout)
        .Width(NumberWidth)
        .EnabledIf([this] { return !readOnly; });
}

void DialogWITSDevice::AddItems(Form form)
{
    const auto isEditable = [this] { return !readOnly && !m_isScanning; };
    m_tabs = form.Add(IdTabs, new XTabCtrl).EnabledIf([this] { return !m_isScanning; });
    m_tabs->addTab(LoadResourceText(text::ReadChannelsTab));
    m_tabs->addTab(LoadResourceText(text::WriteChannelsTab));
    m_list = form.Add(IdItems, new WITSItemListCtrl);
    m_list->setMinimumSize(ListSize);
    Form buttons = form.Row();
    buttons.Button(IdInsert, "Insert", [this] { InsertFromCatalogue(); }).EnabledIf(isEditable);
    buttons.Button(IdDelete, "Delete", [this] { DeleteMarked(); }).EnabledIf(isEditable);
    QObject::connect(m_tabs, &QTabBar::currentChanged, SignalContext(), [this] {
        FillList();
        UpdateRules();
    });
    FillList();
}

bool DialogWITSDevice::IsReadListVisible() const
{
    return m_tabs->currentIndex() == 0;
}

std::vector<WITSItemInfo>& DialogWITSDevice::VisibleItems()
{
    return IsReadListVisible() ? m_settings.readItems : m_settings.writeItems;
}

void DialogWITSDevice::FillList()
{
    m_list->Show(VisibleItems(), m_scannedData);
}

void DialogWITSDevice::InsertFromCatalogue()
{
    XCheckBoxSelect dialog(text::WITSAddItems);
    dialog.columns = {{"Identifier", 90}, {text::Tag, 90}, {text::WITSDescription, 230}};
    for (const WITSItemInfo& item : m_catalogue)
        dialog.rows.push_back({.texts = {Format("%04d", item.code), item.tag, item.description}, .value = item.code});
    if (dialog.DoModal() != IdOk)
        return;
    for (const CheckBoxSelectInfo& row : dialog.rows) {
        if (row.state)
            AddItem(row.value);
    }
    FillList();
}

void DialogWITSDevice::DeleteMarked()
{
    m_list->RemoveMarked(VisibleItems());
    FillList();
}

bool DialogWITSDevice::AddItem(int code)
{
    std::vector<WITSItemInfo>& items = VisibleItems();
    const WITSItemInfo* const known = WITSFindItem(m_catalogue, code);
    if (!known || WITSFindItem(items, code))
        return false;
    items.insert(std::ranges::find_if(items, [code](const WITSItemInfo& item) { return item.code > code; }), *known);
    return true;
}

// The scan

/// It uses the connection as it is stored.
bool DialogWITSDevice::CanScan() const
{
    const bool isServer = m_modes->Index() == 0;
    return !readOnly && IsConfiguredDevice(index) &&
           isServer == (WITSDriver::SettingsOf(device).mode == WITSMode::Server);
}

void DialogWITSDevice::ToggleScan()
{
    if (m_isScanning)
        StopScan();
    else if (!StartScan())
        return;
    m_isScanning = !m_isScanning;
    m_scanButton->setText(LoadResourceText(m_isScanning ? text::WITSStopScanning : text::WITSScanInterface));
    UpdateRules();
}

bool DialogWITSDevice::StartScan()
{
    if (!IsStillFree(index))
        return false;
    WITSDeviceInfo& stored = WITSDriver::SettingsOf(device);
    if (stored.mode == WITSMode::Server) {
        stored.UpdateServer();
    } else {
        if (!CheckDeviceCommunication(index, TestReport::OnFailure))
            return false;
        const WaitCursor waitCursor;
        m_opened = std::make_unique<OpenedDevice>(index);
        if (!*m_opened) {
            m_opened.reset();
            ServiceMessageText(FormatDeviceNotReady(index));
            return false;
        }
        // Its end restores the time-out.
        SetDeviceTimeout(index, ScanTimeout);
        StringToDevice(index, "\r\n");
    }
    m_timer->start(ScanPeriodMilliseconds);
    return true;
}

void DialogWITSDevice::StopScan()
{
    m_timer->stop();
    m_opened.reset();
}

QByteArray DialogWITSDevice::ReceiveLines()
{
    if (!m_opened) {
        const std::shared_ptr<WITSServer> server = WITSDriver::SettingsOf(device).running.server;
        return server ? server->received.TakeAll() : QByteArray();
    }
    QByteArray lines;
    const double end = GetPerformanceSeconds() + LongestReading;
    for (int count = 0; count < MostLines && GetPerformanceSeconds() < end; ++count) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        if (!line)
            break;
        lines += *line;
    }
    return lines;
}

void DialogWITSDevice::TakeScannedItems()
{
    // What the system sends from now on is for the measurement that has started.
    if (IsDeviceInUse(index))
        return ToggleScan();
    const QByteArray text = ReceiveLines();
    bool hasNewItem = false;
    for (TextCursor cursor(text); !cursor.AtEnd();) {
        const QByteArray line = cursor.TakeLine();
        if (line.isEmpty() || line.front() < '0' || line.front() > '9')
            continue;
        const int code = LeadingInt(line.left(CodeLength));
        m_scannedData[code] = FromCodePage(line.mid(CodeLength));
        hasNewItem |= AddItem(code);
    }
    if (hasNewItem)
        FillList();
    else
        m_list->ShowData(m_scannedData);
}

// The end

void DialogWITSDevice::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    WITSDeviceInfo& stored = WITSDriver::SettingsOf(device);
    stored = m_settings;
    stored.UpdateServer();
    device.channels = static_cast<int>(m_settings.readItems.size());
}

void DialogWITSDevice::OnCancel()
{
    if (!m_isScanning)
        DeviceDialog::OnCancel();
}
