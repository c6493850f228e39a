#include "drivers/driver_list.h"

#include "drivers/ct/ct_driver.h"
#include "drivers/darwin/darwin_driver.h"
#include "drivers/dias/dias_driver.h"
#include "drivers/dl/dl_driver.h"
#include "drivers/dv2d/dv2d_driver.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/easybus/easybus_driver.h"
#include "drivers/file_import/file_driver.h"
#include "drivers/flir/flir_driver.h"
#include "drivers/gl_logger/gl_driver.h"
#include "drivers/hp34970/hp34970_driver.h"
#include "drivers/infratec/infratec_driver.h"
#include "drivers/ir_demo/ir_demo_driver.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/ke3706/ke3706_driver.h"
#include "drivers/m300/m300_driver.h"
#include "drivers/manual/key_driver.h"
#include "drivers/metis/metis_driver.h"
#include "drivers/modbus/modbus_driver.h"
#include "drivers/mqtt/mqtt_driver.h"
#include "drivers/mx_mw/mw/mw_driver.h"
#include "drivers/mx_mw/mx/mx_driver.h"
#include "drivers/opc_da/opc_da_driver.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "drivers/or_recorder/or_driver.h"
#include "drivers/pc_link/pc_link_driver.h"
#include "drivers/pi/pi_driver.h"
#include "drivers/pms/pms_driver.h"
#include "drivers/pwx700/pwx_driver.h"
#include "drivers/pyro_spot/pyro_spot_driver.h"
#include "drivers/rms/rms_driver.h"
#include "drivers/s7/s7_driver.h"
#include "drivers/senso_torq/senso_torq_driver.h"
#include "drivers/simulated/test_driver.h"
#include "drivers/smart_dac/smart_dac_driver.h"
#include "drivers/sms_receiver/sms_driver.h"
#include "drivers/standard_recorder/recorder_driver.h"
#include "drivers/t6000/t6000_driver.h"
#include "drivers/testo/testo_driver.h"
#include "drivers/topass/topass_driver.h"
#include "drivers/tr7/tr7_driver.h"
#include "drivers/umb/umb_driver.h"
#include "drivers/universal/universal_driver.h"
#include "drivers/ur_recorder/ur_driver.h"
#include "drivers/w750/w750_driver.h"
#include "drivers/watch32/watch32_driver.h"
#include "drivers/wits/wits_driver.h"
#include "drivers/wt/wt_driver.h"
#include "drivers/xl100/xl_driver.h"

#include <utility>

void RegisterAllDrivers()
{
    static bool registered = false;
    if (std::exchange(registered, true))
        return;
    RegisterDriver(std::make_shared<CTDriver>());
    RegisterDriver(std::make_shared<DarwinDriver>());
    RegisterDriver(std::make_shared<DiasDriver>());
    RegisterDriver(std::make_shared<DLDriver>());
    RegisterDriver(std::make_shared<DV2DDriver>());
    RegisterDriver(std::make_shared<DXDriver>());
    RegisterDriver(std::make_shared<EasybusDriver>());
    RegisterDriver(std::make_shared<FileDriver>());
    RegisterDriver(std::make_shared<FlirDriver>());
    RegisterDriver(std::make_shared<GLDriver>());
    RegisterDriver(std::make_shared<HP34970Driver>());
    RegisterDriver(std::make_shared<InfraTecDriver>());
    RegisterDriver(std::make_shared<IRDemoDriver>());
    RegisterDriver(std::make_shared<KE2700Driver>());
    RegisterDriver(std::make_shared<KE3700Driver>());
    RegisterDriver(std::make_shared<KeyDriver>());
    RegisterDriver(std::make_shared<M300Driver>());
    RegisterDriver(std::make_shared<MetisDriver>());
    RegisterDriver(std::make_shared<ModbusDriver>());
    RegisterDriver(std::make_shared<MQTTDriver>());
    RegisterDriver(std::make_shared<MWDriver>());
    RegisterDriver(std::make_shared<MXDriver>());
    RegisterDriver(std::make_shared<OPCDriver>());
    RegisterDriver(std::make_shared<OpcUADriver>());
    RegisterDriver(std::make_shared<ORDriver>());
    RegisterDriver(std::make_shared<PCLinkDriver>());
    RegisterDriver(std::make_shared<PIDriver>());
    RegisterDriver(std::make_shared<PMSDriver>());
    RegisterDriver(std::make_shared<PWXDriver>());
    RegisterDriver(std::make_shared<PyroSpotDriver>());
    RegisterDriver(std::make_shared<RMSDriver>());
    RegisterDriver(std::make_shared<S7Driver>());
    RegisterDriver(std::make_shared<SensoTorqDriver>());
    RegisterDriver(std::make_shared<SmartDacDriver>());
    RegisterDriver(std::make_shared<SMSDriver>());
    RegisterDriver(std::make_shared<T6000Driver>());
    RegisterDriver(std::make_shared<TestDriver>());
    RegisterDriver(std::make_shared<TestoDriver>());
    RegisterDriver(std::make_shared<ToPassDriver>());
    RegisterDriver(std::make_shared<TR7Driver>());
    RegisterDriver(std::make_shared<UMBDriver>());
    RegisterDriver(std::make_shared<UniversalDriver>());
    RegisterDriver(std::make_shared<URDriver>());
    RegisterDriver(std::make_shared<W750Driver>());
    RegisterDriver(std::make_shared<Watch32Driver>());
    RegisterDriver(std::make_shared<WITSDriver>());
    RegisterDriver(std::make_shared<WTDriver>());
    RegisterDriver(std::make_shared<XLDriver>());
    RegisterDriver(std::make_shared<YRecorderDriver>());
}
