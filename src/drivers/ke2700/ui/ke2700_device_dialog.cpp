#include "drivers/ke2700/ui/ke2700_device_dialog.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "drivers/cards/card_setup.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/ke2700/texts.h"
#include "drivers/ke2700/ui/ke2700_channels_dialog.h"
#include "drivers/ke2700/ui/ke2700_standalone_dialog.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/setup_data.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int SmallFrameSlots = 2;
constexpr int DelayLength = 6;
constexpr int NumberWidth = 8;
constexpr int LongestCardList = 200;

std::optional<DeviceType> TypeOfModel(const QByteArray& identification)
{
    constexpr QByteArrayView Model = "MODEL ";
    const qsizetype at = identification.indexOf(Model);
    switch (at < 0 ? 0 : LeadingInt(QByteArrayView(identification).sliced(at + Model.size()))) {
    case 2700:
        return DeviceType::KE2700;
    case 2701:
        return DeviceType::KE2701;
    case 2750:
        return DeviceType::KE2750;
    default:
        return std::nullopt;
    }
}

/// Shows the channels of one card of a setup file.
bool ShowSetupFile(const DriverCall& call)
{
    const std::optional<KE2700SetupInfo> settings = ReadCardSetup<KE2700SetupInfo>(call);
    const std::optional<int> slot = settings ? SelectCardSlot(settings->Family(), settings->cards) : std::nullopt;
    if (slot)
        DialogKE2700Setup(settings->Family(), settings->cards[*slot], call.block.parameter != 0).DoModal();
    return false;
}

} // namespace

DialogKE2700::DialogKE2700(int deviceIndex)
    : CardDeviceDialog(deviceIndex), m_settings(KE2700Driver::SettingsOf(device)),
      m_hasDelay(m_settings.triggerDelay != 0), m_delay(m_settings.triggerDelay)
{
    Form top = Body().Row();
    Form left = top.Column();
    InterfaceOptions interfaces;
    interfaces.kinds = {InterfaceKind::Rs232, InterfaceKind::Gpib, InterfaceKind::Ethernet};
    interfaces.portEditable = true;
    AddCommonFields(left.Group("Common settings:"), IdActive, IdSpecifier, IdComment, interfaces);
    AddOptions(left.Group("Options:"));
    Form right = top.Column();
    AddSlots(right.Group("Available modules:"));
    Form setups = right.Row();
    AddSetupButtons(setups);
    right.Button(IdStandalone, "Standalone operations...", [this] { RunStandalone(); }).SetEnabled(!readOnly);
    AddTestButton();
    AddDetectButton();
    AddHelpButton();
}

void DialogKE2700::AddOptions(Form form)
{
    AddTemperatureUnit(form, m_settings.temperatureUnit);
    AddDelay(form);
    form.Check(IdDisplayOff, "Turn off display", FlagBit(m_settings.options, KEOption::DisplayOff))
        .SetEnabled(!readOnly);
    form.Check(IdEmulation, "DAQ6510 with emulation", FlagBit(m_settings.options, KEOption::EmulatingDAQ))
        .SetEnabled(!readOnly);
    AddFilter(form);
}

void DialogKE2700::AddDelay(Form form)
{
    const auto mode = form.Radios("Channel delay:", m_hasDelay, {{IdAutomaticDelay, "Auto"}, {IdManualDelay, "Manual"}},
                                  Qt::Horizontal);
    mode.SetEnabled(!readOnly);
    form.Beside(mode)
        .Number(IdDelay, {}, m_delay)
        .Range(0, 999999)
        .MaxLength(DelayLength)
        .Width(NumberWidth)
        .Unit("s")
        .EnabledIf([this, mode] { return !readOnly && mode->Index() == 1; });
}

void DialogKE2700::AddFilter(Form form)
{
    const auto function =
        form.Choice(IdFilterFunction, "Filter:", m_filterFunction, {"DCV", "ACV", "DCI", "ACI", "O2", "O4", "T"});
    function.SetEnabled(!readOnly);
    const Bound<QString> window{[this] { return Format("%g", m_settings.averagingWindows[m_filterFunction]); },
                                [this](const QString& typed) {
                                    m_settings.averagingWindows[m_filterFunction] =
                                        static_cast<float>(ParseFloatValue(typed));
                                }};
    const auto edit = form.Edit(IdWindow, "Window:", window).Width(NumberWidth).Unit("%").SetEnabled(!readOnly);
    function.OnChange([this, function, edit, window] {
        window.set(edit->text());
        m_filterFunction = function->currentIndex();
        edit->setText(window.get());
    });
}

int DialogKE2700::SlotCount() const
{
    return device.type == DeviceType::KE2750 ? KE2700SetupInfo::SlotCount : SmallFrameSlots;
}

void DialogKE2700::EditChannels(Card& card)
{
    // A measurement has room for the inputs that the device had at its start.
    DialogKE2700Setup dialog(Family(), card, false, readOnly);
    if (dialog.DoModal() == IdOk)
        card = dialog.Result();
}

/// For the present type, whose lists may be shorter than those of the type before.
KE2700SetupInfo DialogKE2700::Edited() const
{
    KE2700SetupInfo edited = m_settings;
    edited.type = device.type;
    edited.triggerDelay = m_hasDelay ? m_delay : 0;
    for (Card& card : edited.cards) {
        for (CardChannel& channel : card.channels)
            Family().LimitIndexes(channel);
    }
    return edited;
}

QByteArray DialogKE2700::EditedData()
{
    return FormatLocalLines(Edited());
}

QByteArray DialogKE2700::StoredData()
{
    return FormatLocalLines(KE2700Driver::SettingsOf(device));
}

void DialogKE2700::LoadData(QByteArrayView data)
{
    LocalLinesReader reader(data);
    m_settings.Read(reader);
    m_delay = m_settings.triggerDelay;
    m_hasDelay = m_delay != 0;
}

void DialogKE2700::TakeOver()
{
    KE2700Driver::SettingsOf(device) = Edited();
    device.channels = static_cast<int>(KE2700Driver::SettingsOf(device).ChannelNames().size());
}

std::optional<CardDeviceDialog::Detected> DialogKE2700::Detect()
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    CardSetup setup(index);
    const QByteArray identification = setup.Ask("*IDN?").value_or(QByteArray()).toUpper();
    const std::optional<DeviceType> type = TypeOfModel(identification);
    if (!identification.contains("KEITHLEY") || !type) {
        WriteTrace(device.name, "Autodetect: Invalid answer");
        return std::nullopt;
    }
    Detected found{.type = *type};
    const std::optional<QByteArray> options = setup.Ask("*OPT?", LongestCardList);
    if (!options) {
        WriteTrace(device.name, "Unable to read slot info");
        return found;
    }
    WriteTrace(FromCodePage(*options), "Keithley slot info " + device.name);
    for (const QByteArray& model : options->split(','))
        found.cards.push_back(m_settings.CardTypeOf(model));
    // A small frame only names the slots that it has.
    found.cards.resize(KE2700SetupInfo::SlotCount, 0);
    return found;
}

void DialogKE2700::RunStandalone()
{
    if (!SaveFields())
        return;
    if (EditedData() != StoredData())
        return ServiceMessage(text::SetupNotTakenOver);
    DialogKE2700Standalone(index).DoModal();
}

void RegisterKE2700Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, KE2700Driver::Types(),
                         [](const DriverCall& call) { return DialogKE2700(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, KE2700Driver::Types(), ShowSetupFile);
}
