#include "features/batch/ui/dialog_batch_input.h"
#include "support/ui/dialog_driver.h"

TEST(BatchInput, RefusesTheMarkOfAutomaticFilesInWhatNamesTheBatch)
{
    BatchSessionInfo session;
    session.units.emplace_back();
    session.masks.emplace_back().numbering.used = true;
    BatchInfo batch;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            Type(dialog, DialogBatchInput::IdBatch, "a~b");
            Click(dialog, IdOk);
            Type(dialog, DialogBatchInput::IdBatch, "ab");
            Type(dialog, DialogBatchInput::IdNumber, "~1");
            Click(dialog, IdOk);
            Type(dialog, DialogBatchInput::IdNumber, "1");
            Click(dialog, IdOk);
        })
        .OnMessage("The input \"Batch\" must not contain \"~\".")
        .OnMessage("The input \"Batch number\" must not contain \"~\".");
    EXPECT_EQ(DialogBatchInput::Ask(session, batch), BatchInputResult::Accepted);
    EXPECT_EQ(batch.batchText + batch.lotNumber, "ab1");
}
