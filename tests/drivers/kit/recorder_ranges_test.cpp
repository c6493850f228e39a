// What happens when somebody sets another range at a recorder that is being measured.

#include "../darwin/darwin_rig.h"
#include "../standard_recorder/standard_recorder_rig.h"
#include "../ur_recorder/ur_rig.h"
#include "../xl100/xl_rig.h"
#include "engine/devices/table/device_types.h"
#include "support/range_change.h"

namespace {

struct Darwin : DarwinRig {
    void SetOtherRange() { unit.channels[0].decimals = 3; }
    std::mutex& Mutex() { return unit.mutex; }
};

struct DarwinThatBuffers : Darwin {
    void Connect()
    {
        unit.fillsBuffer = true;
        Darwin::Connect();
    }
};

/// It is connected for each scan only.
struct DarwinOnDemand : Darwin {
    void Connect()
    {
        Darwin::Connect();
        GetDevice(index).autoRun.openOnDemand = 1;
    }
};

template <DeviceType type, StandardRecorder::Model model>
struct Standard : StandardRecorderRig {
    void Connect() { StandardRecorderRig::Connect(type, model); }
    void SetOtherRange() { recorder.channels[0].decimals = 3; }
    std::mutex& Mutex() { return recorder.mutex; }
};

template <class Rig>
struct Listed : Rig {
    void SetOtherRange()
    {
        for (QByteArray& answer : this->recorder.answers)
            answer.replace("^C     ,1", "^C     ,2");
    }
    std::mutex& Mutex() { return this->recorder.mutex; }
};

template <class Rig>
struct RecorderRanges : Rig {
};

using Rigs =
    testing::Types<Darwin, DarwinThatBuffers, DarwinOnDemand, Standard<DeviceType::HR2300, StandardRecorder::HR2300>,
                   Standard<DeviceType::HR2500, StandardRecorder::HR2500>,
                   Standard<DeviceType::LR8100, StandardRecorder::LR8100>,
                   Standard<DeviceType::VR200, StandardRecorder::UR1000>, Listed<URRig>, Listed<XLRig>>;
TYPED_TEST_SUITE(RecorderRanges, Rigs);

TYPED_TEST(RecorderRanges, AnotherScaleLeavesNoWrongValueAfterTheCheckWhichCostsNoScan)
{
    this->Connect();
    const RangeChange change(this->engine, this->index, [this] {
        const std::scoped_lock lock(this->Mutex());
        this->SetOtherRange();
    });
    EXPECT_EQ(change.lostValues, 0);
    EXPECT_EQ(change.valuesBehindCheck, 0) << change.valuesBeforeCheck;
    EXPECT_TRUE(change.lastValue);
}

} // namespace
