#include "workbench/project/project_prompt_windows.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/recording_prompts.h"
#include "toolkit/frames/frame_host.h"
#include "workbench/project/group_dialogs.h"
#include "workbench/project/project_dialogs.h"
#include "workbench/windows/report_window.h"

namespace {

class ProjectPromptWindows : public RecordingPrompts, public GroupDialogs {
public:
    std::optional<int> AskAutoFileNumber(const AutoFileNumberPrompt& prompt) override
    {
        if (IsServiceMode())
            return std::nullopt;
        AFContinueDialog dialog(prompt);
        return dialog.DoModal() == IdOk ? std::optional(dialog.recordNumber) : std::nullopt;
    }

    void ShowValidationReport(CProject&, const ValidationReport& report) override
    {
        OpenReportWindow({.title = report.title,
                          .headers = report.columns,
                          .columnWidths = report.columnWidths,
                          .rows = report.lines,
                          .size = report.size});
    }

    void ShowStatusProgress(int total) override { Connected<FrameHost>().ShowStatusProgress(total); }
    void SetStatusProgress(int done) override { Connected<FrameHost>().SetStatusProgress(done); }
    void HideStatusProgress() override { Connected<FrameHost>().HideStatusProgress(); }

    bool SelectByGroups(CProject& project, BitBuffer& selection) override
    {
        if (IsServiceMode())
            return false;
        GMDialog dialog(project, GroupTreeKind::Selecting);
        dialog.Tree().CheckChannels(BitsToIntList(selection, project.channels.Count()));
        if (dialog.DoModal() != IdOk)
            return false;
        selection = dialog.Tree().Selection();
        return true;
    }

private:
    Connection<RecordingPrompts> m_recording{*this};
    Connection<GroupDialogs> m_groups{*this};
};

} // namespace

std::shared_ptr<void> RegisterProjectPromptWindows()
{
    return std::make_shared<ProjectPromptWindows>();
}
