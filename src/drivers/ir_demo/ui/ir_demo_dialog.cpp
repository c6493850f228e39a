#include "drivers/ir_demo/ui/ir_demo_dialog.h"

#include "common/files/file_listing.h"
#include "common/files/paths.h"
#include "common/log/service_message.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/thermal/texts.h"
#include "engine/devices/table/device_types.h"

namespace {

QStringList SequenceNames()
{
    QStringList names;
    for (const FoundFile& file : ListFiles(IDFFilePath({}), "*.IDF", false))
        names += GetFileNameOfPath(file.path);
    names.sort(Qt::CaseInsensitive);
    return names;
}

} // namespace

DialogIRDemoDevice::DialogIRDemoDevice(int deviceIndex)
    : CameraDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex,
                   IRDemoDriver::SettingsOf(GetDevice(deviceIndex))),
      m_camera(IRDemoDriver::SettingsOf(device)), m_fileName(m_camera.fileName)
{
    const QStringList sequences = SequenceNames();
    const auto isChosen = [this](const QString& name) { return name.compare(m_fileName, Qt::CaseInsensitive) == 0; };
    const auto chosen = std::ranges::find_if(sequences, isChosen);
    m_fileName = chosen != sequences.end() ? *chosen : sequences.value(0);

    Form fields = Body().Group("Common settings:");
    AddCommonFields(fields);
    fields.ChoiceOfTexts(IdSequence, "Sequence:", m_fileName, sequences).SetEnabled(!readOnly);
    AddCameraButtons();
}

void DialogIRDemoDevice::StoreCamera()
{
    m_camera.fileName = m_fileName;
    m_camera.ReadHeader();
}

bool DialogIRDemoDevice::PrepareZoneWindow()
{
    if (m_camera.ReadHeader())
        return true;
    ServiceMessage(text::CannotLoadIRFile);
    return false;
}

void RegisterIRDemoDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::IRDEMO},
                         [](const DriverCall& call) { return DialogIRDemoDevice(call.index).Run(); });
}
