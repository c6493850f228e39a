#pragma once

#include "../recording/recording_fixture.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "support/scripted_prompts.h"

#include <QDir>
#include <QFile>
#include <QMap>

/// A recording project with a real project file.
class DataOpsFixture : public RecordingFixture {
protected:
    void PrepareSaved()
    {
        Prepare();
        QFile::remove(project->files.path);
        ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);
    }

    void RecordScans(int first, int count)
    {
        Record(first, count);
        UpdateDataFileInfo(*project);
    }

    void UseNumberedAutoFiles()
    {
        project->settings.autoFile.mode = AutoFileMode::Extended;
        project->settings.autoFile.restart = AutoFileRestart::CreateNewFile;
    }

    void NextAutoFile() { project->run.jobs.Set(ProjectJob::ChangeAutoFile); }

    static void SwitchAuditOn()
    {
        TheAuditTrail().SetFolder(TestPath("audit"));
        TheAuditTrail().SetActive(true);
    }

    static std::shared_ptr<CProject> Open(const QString& path)
    {
        const auto opened = CreateProject(OpenKind::Hidden);
        EXPECT_EQ(OpenProject(*opened, path), ProjectOpenResult::Opened) << path.toStdString();
        return opened;
    }

    static std::vector<int> ScanNumbersOf(const QString& projectPath)
    {
        const auto opened = Open(projectPath);
        std::vector<int> numbers;
        for (RecordedDataReader reader(*opened); reader.Next();)
            numbers.push_back(static_cast<int>(reader.Value(0).value));
        return numbers;
    }

    /// The project files of the audit trail's copies.
    static QStringList Archives()
    {
        QStringList paths;
        for (const QFileInfo& folder : QDir(TestPath("audit")).entryInfoList({"*##*"}, QDir::Dirs)) {
            for (const QFileInfo& file : QDir(folder.filePath()).entryInfoList({"*.pro"}))
                paths += file.filePath();
        }
        return paths;
    }

    /// Name and content of every file directly in the test's folder.
    static QMap<QString, QByteArray> Snapshot()
    {
        QMap<QString, QByteArray> files;
        for (const QFileInfo& file : QDir(TestFolder()).entryInfoList(QDir::Files | QDir::Hidden))
            files[file.fileName()] = ReadTestFile(file.filePath());
        return files;
    }

    ScriptedPrompts prompts;
};

class DataOpsInBothModes : public DataOpsFixture, public testing::WithParamInterface<SaveMode> {
protected:
    DataOpsInBothModes() { project->settings.format.saveMode = GetParam(); }
};
