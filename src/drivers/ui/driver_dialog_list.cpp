#include "drivers/ui/driver_dialog_list.h"

#include "drivers/ct/ui/ct_device_dialog.h"
#include "drivers/darwin/ui/darwin_dialog.h"
#include "drivers/dias/ui/dias_dialog.h"
#include "drivers/dv2d/ui/dv2d_dialog.h"
#include "drivers/dx/ui/dx_device_dialog.h"
#include "drivers/easybus/ui/eb_device_dialog.h"
#include "drivers/file_import/ui/dialog_file_drv.h"
#include "drivers/flir/ui/flir_dialog.h"
#include "drivers/gl_logger/ui/gl_device_dialog.h"
#include "drivers/hp34970/ui/hp34970_device_dialog.h"
#include "drivers/infratec/ui/infratec_dialog.h"
#include "drivers/ir_demo/ui/ir_demo_dialog.h"
#include "drivers/ke2700/ui/ke2700_device_dialog.h"
#include "drivers/ke3706/ui/ke3706_device_dialog.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/ui/standard_dialogs.h"
#include "drivers/m300/ui/m300_device_dialog.h"
#include "drivers/manual/ui/key_device_dialog.h"
#include "drivers/metis/ui/metis_device_dialog.h"
#include "drivers/modbus/ui/modbus_device_dialog.h"
#include "drivers/mqtt/ui/mqtt_device_dialog.h"
#include "drivers/mx_mw/mx/ui/mx_device_dialog.h"
#include "drivers/mx_mw/ui/mw_dialogs.h"
#include "drivers/opc_da/ui/opc_da_device_dialog.h"
#include "drivers/opc_ua/ui/opc_ua_device_dialog.h"
#include "drivers/pi/ui/pi_dialog.h"
#include "drivers/pms/ui/pms_device_dialog.h"
#include "drivers/pwx700/ui/pwx_device_dialog.h"
#include "drivers/pyro_spot/ui/pyro_spot_device_dialog.h"
#include "drivers/rms/ui/rms_device_dialog.h"
#include "drivers/s7/ui/s7_device_dialog.h"
#include "drivers/smart_dac/ui/smart_dac_device_dialog.h"
#include "drivers/sms_receiver/ui/sms_device_dialog.h"
#include "drivers/standard_recorder/ui/std_channel_setup_dialog.h"
#include "drivers/t6000/ui/t6000_device_dialog.h"
#include "drivers/topass/ui/topass_device_dialog.h"
#include "drivers/tr7/ui/tr7_device_dialog.h"
#include "drivers/umb/ui/umb_device_dialog.h"
#include "drivers/universal/ui/ad_device_dialog.h"
#include "drivers/ur_recorder/ui/ur_dialogs.h"
#include "drivers/w750/ui/w750_device_dialog.h"
#include "drivers/watch32/ui/watch32_device_dialog.h"
#include "drivers/wits/ui/wits_device_dialog.h"
#include "drivers/wt/ui/wt_setup_dialogs.h"
#include "drivers/xl100/ui/xl_dialogs.h"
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
