#include "features/acquisition_manager/ui/start_dialogs.h"

#include "common/files/paths.h"
#include "engine/acquisition/manager/start_summary.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "features/acquisition_manager/ui/texts.h"
#include "toolkit/paint/fonts.h"

namespace {

constexpr int PictureSize = 32;
constexpr int NameHeight = 17;

struct ActionBox {
    int id;
    const char* caption;
    TestAction action;
};

constexpr ActionBox ActionBoxes[] = {{3810, "Alarm messages in online window", TestAction::AlarmMessages},
                                     {3867, "Alarm logging into file", TestAction::AlarmLogging},
                                     {3868, "Digital outputs", TestAction::DigitalOutputs},
                                     {3520, "Emails", TestAction::Email},
                                     {3516, "SMS", TestAction::Sms},
                                     {3223, "Scripts", TestAction::Scripts},
                                     {3224, "Analog outputs", TestAction::AnalogOutputs}};

/// Returns the room to the right of the picture.
Form AddPicture(Form form, Icon icon)
{
    Form row = form.Row();
    auto* picture = new XStatic;
    picture->setPixmap(LoadIcon(icon).pixmap(PictureSize));
    picture->setAlignment(Qt::AlignTop);
    picture->setFixedWidth(PictureSize * 3 / 2);
    row.Add(NoId, picture);
    return row.Column();
}

} // namespace

DASetupDialog::DASetupDialog(const CProject& project, StartWindows preset, StartWindows offered, QWidget* parent)
    : XDialog("Start data acquisition...", parent), windows(preset)
{
    Form form = AddPicture(Body(), Icon::Trend);
    form.Group("Project:")
        .Label(ShownProjectName(project), IdProject)
        ->setFont(MakeFont("Tahoma", NameHeight, LogicalFont::BoldWeight));
    Form layout = form.Group("Window layout:");
    layout.Check(IdText, "Text window", windows.text).SetEnabled(offered.text);
    layout.Check(IdTrend, "Trend window", windows.trend).SetEnabled(offered.trend);
    layout.Check(IdLayout, "Default window layout", windows.layout).SetEnabled(offered.layout);
    layout.Check(IdThermal, "Thermowindow", windows.thermal).SetVisible(offered.thermal);
    form.Group("Special settings:").Label(FormatSpecialSettings(project), IdSpecialSettings)->setWordWrap(true);
    OkButton()->setText(LoadResourceText(text::Start));
    SetButtonBitmap(IdOk, Icon::Start);
    SetButtonBitmap(IdCancel, Icon::Cancel);
    SetInitialSize(460);
}

DialogTestDAQActions::DialogTestDAQActions(Flags<TestAction> available, QWidget* parent)
    : XDialog("Alarm actions for test measurement", parent)
{
    Form form = AddPicture(Body(), Icon::Alarm);
    for (const ActionBox& box : ActionBoxes)
        form.Check(box.id, box.caption, FlagBit(actions, box.action)).SetEnabled(available.Has(box.action));
    SetInitialSize(360);
}

DeviceListDialog::DeviceListDialog(const UiText& title, const UiText& message, const UiText& okCaption,
                                   const QStringList& devices)
    : XDialog(title)
{
    Form form = AddPicture(Body(), Icon::Warning);
    form.Label(message);
    form.List(IdList, {}, {}, devices)->setSelectionMode(QAbstractItemView::NoSelection);
    OkButton()->setText(okCaption);
    OkButton()->setDefault(false);
    CancelButton()->setDefault(true);
    SetInitialSize(440);
}

DialogDNRList::DialogDNRList(const QStringList& devices, bool suspensionAllowed)
    : DeviceListDialog("Communication error",
                       "The following devices are not responding:", "Suspend devices and start measurement", devices)
{
    OkButton().SetEnabled(suspensionAllowed).SetVisible(suspensionAllowed);
}

DialogSuspendedList::DialogSuspendedList(const QStringList& devices)
    : DeviceListDialog("Device information",
                       "The following devices are suspended and will deliver no data:", "Continue anyway...", devices)
{
}
