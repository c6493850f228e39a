#include "drivers/driver_list.h"

#include "drivers/all_drivers.h"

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
