#pragma once

#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/program/settings.h"
#include "features/batch/batch_services.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/file/batch_project.h"
#include "support/batch_file_decoder.h"
#include "support/logged_messages.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/test_project.h"

#include <QDir>

#include <gmock/gmock.h>

/// The engine with the batch services, a database "all.bdb" and a folder "batches".
class BatchRig : public testing::Test {
protected:
    std::vector<BatchFileInfo> Listed() const { return BatchDBManager(database).Content()->records; }

    void UseAlternativeFolder() const
    {
        QDir().mkpath(TestPath("alt"));
        ChangeSettings([](BaseConfigInfo& settings) {
            settings.folders.useAlternativeSaving = true;
            settings.folders.alternativeSaving = TestPath("alt");
        });
        ASSERT_TRUE(TheSaveManager().TestAlternativeDirectory());
    }

    static DecodedBatchFile Decode(const QString& path)
    {
        const DecodedBatchFile file = DecodeBatchFile(ReadTestFile(path));
        EXPECT_EQ(file.fault, "") << qPrintable(path);
        return file;
    }

    /// Those of the only channel, as the batch file holds them.
    static std::vector<float> ValuesIn(const QString& path, bool changedValues = false)
    {
        const DecodedFile data =
            DataFileDecoder({.channels = 1, .changedValues = changedValues}).Decode(Decode(path).members["data"]);
        EXPECT_EQ(data.fault, "");
        std::vector<float> values;
        for (const DecodedBlock& block : data.blocks)
            values.push_back(block.values[0].value_or(DecodedValue{0, -1}).value);
        return values;
    }

    ScriptedPrompts prompts;
    TestEngine engine;
    std::shared_ptr<void> services = ConnectBatchServices();
    ScriptedDevice& meter = engine.devices.AddScripted(1);
    const QString database = TestPath("all.bdb");
    const QString folder = TestPath("batches");
};
