#include "drivers/ui/driver_dialog_list.h"

#include "drivers/kit/driver_dialogs.h"
#include "drivers/ui/all_driver_dialogs.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_types.h"

namespace {

template <class Dialog>
bool RunDialog(const DriverCall& call)
{
    return Dialog(call.index).DoModal() == IdOk;
}

/// All but the recorders, whose settings it cannot show.
std::vector<DeviceType> TypesOfStandardDialog()
{
    std::vector<DeviceType> types;
    for (int code = 1; code < DeviceTypeLimit; ++code) {
        const auto type = static_cast<DeviceType>(code);
        if (!IsPaperlessRecorder(type) && GetDeviceFamily(type) != DeviceType::DA100)
            types.push_back(type);
    }
    return types;
}

} // namespace

void RegisterAllDriverDialogs()
{
    // First, since a later entry replaces an earlier one.
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, TypesOfStandardDialog(), RunDialog<StandardDeviceDialog>);

    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::TESTDRV, DeviceType::MBM}, RunDialog<TestDrvDialog>);
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::ALLDRV}, RunDialog<ADDeviceDialog>);
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::MQTT}, RunDialog<DialogMQTTDevice>);
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::OPC}, [](const DriverCall& call) {
        return OPCDeviceDialog(call.index, call.block).DoModal() == IdOk;
    });
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::OPCUA}, [](const DriverCall& call) {
        return DialogOpcUADevice(call.index, call.block).DoModal() == IdOk;
    });
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::S7}, RunDialog<DialogS7Device>);
    RegisterCTDialog();
    RegisterDarwinDialogs();
    RegisterYRecorderDialogs();
    RegisterKeyDriverDialogs();
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::FILEDRV}, RunDialog<DialogFileDRV>);
    RegisterMetisDialog();
    RegisterModbusDialogs();
    RegisterMWDialogs();
    RegisterMXDialogs();
    RegisterSmartDacDialogs();
    RegisterDiasDialog();
    RegisterDV2DDialog();
    RegisterDXDialogs();
    RegisterEasybusDialogs();
    RegisterFlirDialog();
    RegisterGLDialogs();
    RegisterPWXDialogs();
    RegisterSMSDialogs();
    RegisterUMBDialogs();
    RegisterURDialogs();
    RegisterHP34970Dialogs();
    RegisterInfraTecDialog();
    RegisterIRDemoDialog();
    RegisterKE2700Dialogs();
    RegisterKE3706Dialogs();
    RegisterM300Dialogs();
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::TOPASS}, RunDialog<DialogToPassDevice>);
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::WITS}, RunDialog<DialogWITSDevice>);
    RegisterPIDialog();
    RegisterPMSDialogs();
    RegisterPyroSpotDialogs();
    RegisterRMSDialogs();
    RegisterT6000Dialogs();
    RegisterTR7Dialogs();
    RegisterW750Dialogs();
    RegisterWTDialogs();
    RegisterWatch32Dialogs();
    RegisterXLDialogs();
}
