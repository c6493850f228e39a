#include "features/remote/client/view_updates.h"

#include "engine/hooks/remote_messages.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/remote/wire/remote_frame.h"
#include "features/remote/wire/remote_records.h"
#include "support/recording_plant.h"
#include "support/scanning_project.h"

namespace {

using ViewUpdates = RecordingPlant;

} // namespace

TEST_F(ViewUpdates, AViewFollowsItsServerIntoTheNextFileAlsoWhenAWindowHasListedThatFirst)
{
    UseNumberedFiles(*project);
    const auto record = [&] {
        Start();
        Scan(3);
        Stop();
    };
    record();
    const auto view = MakeProjectOn(meter, "View");
    WriteTestFile(view->files.path, "");
    view->settings.autoFile = project->settings.autoFile;
    view->files.dataBasePath = view->files.derivedBasePath = project->files.path.Get();
    UpdateDataFileInfo(*view);
    ASSERT_EQ(view->files.dataFile.Get(), TestPath("Plant~00000.dat"));

    UpdateView(*view, ZCLIENT_MSG_FILE_CHANGED, {.payload = "Plant~00001.dat\n"});
    record();
    UpdateDataFileInfo(*view);
    const QByteArray scan(ScanHeadSize + 2 * ValueSlotSize, '\0');
    UpdateView(*view, ZCLIENT_MSG_SCANS, {.header = {.p5 = 1}, .payload = scan});
    EXPECT_EQ(view->files.dataFile.Get(), TestPath("Plant~00001.dat"));

    // What the user chooses then remains.
    ASSERT_TRUE(SelectAutoFile(*view, 0, true));
    UpdateView(*view, ZCLIENT_MSG_SCANS, {.header = {.p5 = 1, .p6 = 1}, .payload = scan});
    EXPECT_EQ(view->files.dataFile.Get(), TestPath("Plant~00000.dat"));
}
