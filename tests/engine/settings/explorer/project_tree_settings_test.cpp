#include "engine/settings/explorer/project_tree_settings.h"

#include "common/files/crc_trailer.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/settings/program/settings.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

class ProjectTreeFile : public testing::Test {
protected:
    ProjectTreeFile()
    {
        ProgramFolders folders;
        folders.work = TestFolder();
        SetProgramFolders(folders);
    }

    static std::vector<PVTreeItemInfo> Loaded()
    {
        ProjectTreeSettings settings;
        settings.Load(TestPath("#pvtree.cfg"));
        return settings.entries;
    }

    const PVTreeItemInfo group{
        QUuid(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11), {}, ServerRootId, "Server\tHall", PVNodeKind::Group};
    const PVTreeItemInfo project{BatchRootId, group.id, StandardRootId, "Standard\tHall\tOven", PVNodeKind::Project};
    ProjectTreeSettings settings{"Standard", "Server", "Batch manager", "Data base", {project, group}};
};

} // namespace

TEST_F(ProjectTreeFile, HoldsParentsFirstAndOnlyOwnEntriesWithAPath)
{
    settings.entries.push_back({group.id, {}, {}, "", PVNodeKind::Group});
    settings.entries.push_back({group.id, {}, {}, "Theirs", PVNodeKind::Group, true});
    settings.Save();
    EXPECT_EQ(ReadTestFile(TestPath("#pvtree.cfg")).chopped(CrcTrailerSize),
              "ZELK PV-CONFIG\n\001STANDARD\nStandard\n\001ZSERV\nServer\n\001BM\nBatch manager\n\001DB\nData base\n"
              "\001ITEMS\n\001ITEM\n1-2-3-4-5-6-7-8-9-a-b\n0-0-0-0-0-0-0-0-0-0-0\nServer\tHall\n1,0,0,0\n\n"
              "47669a6f-db39-42b4-96-dd-49-83-85-bc-f-4\n"
              "\001ITEM\n9fa13a2e-fe6d-4242-a4-6-e0-f7-4a-29-5e-ee\n1-2-3-4-5-6-7-8-9-a-b\nStandard\tHall\tOven\n"
              "2,0,0,0\n\n3885864d-5419-42c7-ab-1f-1f-86-7d-43-17-96\n");
    EXPECT_THAT(Loaded(), ElementsAre(group, project));

    SetProgramMode(ProgramMode::ServiceClient);
    EXPECT_THAT(Loaded(), ElementsAre(group));
    ChangeSettings([](BaseConfigInfo& config) { config.general.operationMode = OperationMode::Client; });
    settings.Save();
    EXPECT_THAT(Loaded(), ElementsAre(project));
}

TEST_F(ProjectTreeFile, AForeignOrCutFileGivesOnlyWhatIsWhole)
{
    settings.Save();
    const QByteArray text = ReadTestFile(TestPath("#pvtree.cfg")).chopped(CrcTrailerSize);
    const auto sealed = [](const QByteArray& content) { return content + MakeCrcTrailer(content); };
    const std::pair<QByteArray, std::size_t> cases[] = {{{}, 0},
                                                        {text, 0},
                                                        {sealed(QByteArray(text).insert(14, '\r')), 0},
                                                        {sealed(text.left(40)), 0},
                                                        {sealed(text.chopped(60)), 1}};
    for (const auto& [content, count] : cases) {
        settings.Parse(content, true);
        EXPECT_EQ(settings.entries.size(), count) << content.toStdString();
    }
}
