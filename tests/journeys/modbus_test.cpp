#include "common/numbers/value_status.h"
#include "support/child_process.h"
#include "support/example_folder.h"
#include "support/modbus_server.h"

#include <gmock/gmock.h>

TEST(ModbusJourney, TheGapWhileTheServerIsAwayIsRecordedAsSuchAndRecordingResumes)
{
    ModbusServer server;
    server.SetHolding(0, {1, 65535});
    const ExampleFolder example("0.02", {"--modbus", QString::number(server.Port())});
    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    ASSERT_TRUE(Eventually([&] { return !example.Data().isEmpty(); }));

    server.Stop();
    ASSERT_TRUE(Eventually([&] { return QFile::exists(example.Path("#devmsg.bin")); }));
    // Above the alarm limit, so that the alarm file tells when the value has arrived.
    server.SetHolding(0, {7});
    server.Start();
    const auto alarmLogged = [&] { return !QDir(example.folder).entryList({"Demo.alm*"}).isEmpty(); };
    ASSERT_TRUE(Eventually(alarmLogged));
    ASSERT_EQ(service.Terminate(), 0);

    std::string course;
    for (const DecodedBlock& block : example.Recorded().blocks) {
        const DecodedValue first = *block.values[0];
        const bool secondIsRight = block.values[1]->value == 65535;
        course += !IsStatusValid(first.status) ? "-" : secondIsRight ? QString::number(first.value).toStdString() : "?";
    }
    // A busy machine may miss a scan at any time.
    EXPECT_THAT(course, testing::MatchesRegex("[1-]*1-+7[7-]*"));
}
