#include "features/alarms/ui/settings/action_editors.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "engine/settings/files/file_selection.h"
#include "features/alarms/ui/settings/texts.h"
#include "toolkit/controls/window_helpers.h"
#include "workbench/dialogs/dialog_helpers.h"

namespace {

constexpr int EditorWidth = 460;

Bound<bool> OptionBit(int& option, int bit)
{
    return {[&option, bit] { return (option & bit) != 0; },
            [&option, bit](bool on) { option = on ? option | bit : option & ~bit; }};
}

void AddPosition(Form row, int idX, int& x, int idY, int& y)
{
    constexpr int MaxPosition = 9999;
    constexpr int Digits = 5;
    row.Number(idX, "X:", x).Range(0, MaxPosition).Width(Digits)->AcceptDigitsOnly();
    row.Number(idY, "Y:", y).Range(0, MaxPosition).Width(Digits)->AcceptDigitsOnly();
}

} // namespace

DialogEmail::DialogEmail(AlarmActionInfo& action) : XDialog("Email")
{
    constexpr int MaxHeaderLength = 200;
    constexpr int MaxBodyLength = 500;
    SetInitialSize(EditorWidth);
    m_recipients = {Body().Edit(IdRecipient1, "Recipient1:", action.recipient1).MaxLength(MaxHeaderLength),
                    Body().Edit(IdRecipient2, "Recipient2:", action.recipient2).MaxLength(MaxHeaderLength)};
    Body().Edit(IdSubject, "Subject:", action.subject).MaxLength(MaxHeaderLength);
    const Bound<QString> body{[&action] { return action.text; },
                              [&action](QString typed) { action.text = typed.replace(u'\n', "\r\n"); }};
    Body().MultiLine(IdMessage, "Message:", body, 8).MaxLength(MaxBodyLength);
    Body().Check(IdAtAlarmEnd, "Send additional email at end of alarm", action.option);
}

void DialogEmail::OnOK()
{
    for (XEdit* recipients : m_recipients) {
        if (!CheckEmailAddressList(recipients->text()))
            return FocusAndSelect(*recipients);
    }
    XDialog::OnOK();
}

SMSDialog::SMSDialog(AlarmActionInfo& action) : XDialog("SMS")
{
    constexpr int MaxNumberLength = 30;
    constexpr int MaxMessageLength = 160;
    SetHelpContext(text::AlarmSettingsTopic.id);
    SetInitialSize(EditorWidth);
    Body()
        .Edit(IdNumber[0], "Main telephone number to call:", action.smsNumbers[0])
        .MaxLength(MaxNumberLength)
        .Required("You have to enter a main phone number!");
    Form further = Body().Group("Next calls in case of non delivery:");
    for (int index = 1; index < SmsNumberCount; ++index)
        further.Edit(IdNumber[index], Format("%d.", index), action.smsNumbers[index]).MaxLength(MaxNumberLength);
    Body()
        .MultiLine(IdMessage, "Message:", action.text)
        .Required("You have to enter a message!")
        .MaxLength(MaxMessageLength);
    Body().Label(
        "The SMS begins with the alarm's data, about 100 characters. A GSM modem sends no more than 160 in all.");
}

DialogAlarmScript::DialogAlarmScript(AlarmActionInfo& action) : XDialog("Alarm script")
{
    SetInitialSize(EditorWidth);
    const auto file = Body().Edit(IdFile, "File:", action.text);
    Body().Beside(file).BrowseButton(IdBrowse, [file] {
        if (const QString chosen = SelectScriptFile(); !chosen.isEmpty())
            file->setText(chosen);
    });
    Body().Check(IdAtStart, "Run script at start of alarm", OptionBit(action.option, ScriptAtAlarmStart));
    Body().Check(IdAtEnd, "Run script at end of alarm", OptionBit(action.option, ScriptAtAlarmEnd));
}

DialogAlarmIRImage::DialogAlarmIRImage(AlarmActionInfo& action, const QStringList& cameras)
    : XDialog("Infrared Alarm Image")
{
    constexpr int LowestTemperature = -200;
    constexpr int HighestTemperature = 9999;
    if (!action.text.isEmpty())
        m_parameters = AlarmImageParameters::Parse(action.text);
    if (!cameras.contains(m_parameters.deviceName))
        m_parameters.deviceName = cameras.value(0);

    Form temperatures = Body().Group("Temperature settings:");
    temperatures.Number(IdMaximum, "Tmax:", m_parameters.maximumTemperature)
        .Range(LowestTemperature, HighestTemperature);
    temperatures.Number(IdMinimum, "Tmin:", m_parameters.minimumTemperature)
        .Range(LowestTemperature, HighestTemperature);
    Body().Group("Device for non infrared channels:").ChoiceOfTexts(IdDevice, {}, m_parameters.deviceName, cameras);

    Form windows = Body().Group("Window settings:").Row();
    const auto mode = windows.Radios(
        {}, action.option,
        {{IdLastImage, "1) Show only last alarm image"}, {IdFirstAndLast, "2) Show first and last alarm image"}});
    Form positions = windows.Column();
    AddPosition(positions.Row(), IdFirstX, m_parameters.firstX, IdFirstY, m_parameters.firstY);
    AddPosition(positions.Row().EnabledIf(mode->Button(static_cast<int>(AlarmImageMode::FirstAndLastImage))), IdSecondX,
                m_parameters.secondX, IdSecondY, m_parameters.secondY);
    AddExchange({}, [this, &action] { action.text = m_parameters.Format(); });
}

AlarmOutputDialog::AlarmOutputDialog(const QStringList& outputs) : XDialog("Alarm output settings")
{
    constexpr int LengthDigits = 3;
    SetInitialSize(EditorWidth);
    Body().Choice(IdOutput, "Output:", outputIndex, outputs);
    const auto choice =
        Body().Choice(IdBehaviour, "Behaviour:", behaviour, {"Follow alarm", "Reset with Ack", "Single pulse"});
    const Bound<QString> length{[this] { return QString::number(seconds); },
                                [this](const QString& typed) { seconds = LeadingInt(typed); }};
    const auto edit = Body().Edit(IdLength, "Length in seconds:", length).Width(LengthDigits + 2).VisibleIf([choice] {
        return choice->currentIndex() == static_cast<int>(OutputBehaviour::SinglePulse);
    });
    edit->AcceptDigitsOnly();
    edit->LimitText(LengthDigits);
}
