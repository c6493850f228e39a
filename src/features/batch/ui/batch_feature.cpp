#include "features/batch/ui/batch_feature.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/hooks/session_dialogs.h"
#include "engine/settings/files/file_selection.h"
#include "features/batch/batch_services.h"
#include "features/batch/file/batch_paths.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/texts.h"
#include "features/batch/ui/batch_control_view.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/batch/ui/batch_manager_sheet.h"
#include "features/batch/ui/dialog_batch_input.h"
#include "toolkit/style/toolkit_context.h"
#include "workbench/main/window_commands.h"

#include <QMainWindow>
#include <QPointer>

namespace {

BatchSessionInfo MakeEmptySession()
{
    const ProgramFolders folders = GetProgramFolders();
    BatchSessionInfo session;
    session.name = "Session";
    session.database = JoinPath(folders.batchDatabase, "Batches.bdb");
    session.folder = folders.batches;
    BatchInputMask& mask = session.masks.emplace_back();
    mask.name = "Standard";
    mask.numbering.used = true;
    return session;
}

QString AskFileToSave(const BatchSessionInfo& session)
{
    return ChooseFile({.kind = FilePrompt::Kind::Save,
                       .title = text::SaveSession,
                       .startFolder = GetProgramFolders().batchSessions,
                       .description = text::BatchSessionsFilter,
                       .pattern = "*.bms",
                       .defaultExtension = "bms",
                       .initialName = MakeBatchFileTitle(session.name) + ".bms"});
}

/// The dialog comes back, with what was entered, until the session is saved or the user gives up.
bool EditSession(const BatchSessionInfo& start)
{
    BatchManagerSheet sheet(start);
    while (sheet.DoModal() == IdOk) {
        BatchSessionInfo session = sheet.session;
        if (session.units.empty())
            ServiceMessage(text::SessionWithoutUnits);
        if (session.file.isEmpty())
            session.file = AskFileToSave(session);
        if (!session.file.isEmpty() && TheBatchManager().Adopt(session))
            return true;
    }
    return false;
}

class BatchFeature : public BatchWindows, public SessionDialogs {
public:
    BatchFeature()
    {
        WindowCommandHandlers()[MF_CMD_UPDATE_BCV] = [](const MainFrameCommandInfo& command) {
            Connected<BatchWindows>().UpdateUnit(command.value);
        };
        WindowCommandHandlers()[MF_CMD_UPDATE_BATCH_DATABASE_VIEW] = [](const MainFrameCommandInfo&) {
            Connected<BatchWindows>().RefreshDatabaseWindow();
        };
    }
    ~BatchFeature() override
    {
        delete m_control;
        delete m_database;
    }

    void ShowControlWindow(bool show) override
    {
        if (show)
            MakeOnce(m_control);
        if (m_control)
            m_control->Show(show);
    }
    void UpdateUnit(int unit) override
    {
        if (m_control)
            m_control->UpdateUnit(unit);
    }
    BatchInputResult AskBatchInputs(BatchInfo& batch) override
    {
        const auto session = TheBatchManager().Snapshot();
        return IsServiceMode() ? BatchInputResult::Cancelled : DialogBatchInput::Ask(*session, batch);
    }
    void RefreshDatabaseWindow() override
    {
        if (CurrentBatchDatabase())
            MakeOnce(m_database);
        if (m_database)
            m_database->Refresh();
    }

    bool ConfigureNew() override { return EditSession(MakeEmptySession()); }
    void Configure() override
    {
        if (TheBatchManager().IsLoaded())
            EditSession(*TheBatchManager().Snapshot());
    }
    QString AskSessionFile() override
    {
        return SelectFile(GetProgramFolders().batchSessions, text::BatchSessionsFilter, "bms");
    }

private:
    template <class Bar>
    static void MakeOnce(QPointer<Bar>& bar)
    {
        auto* mainFrame = qobject_cast<QMainWindow*>(TheToolkitContext().mainFrame);
        if (!bar && mainFrame && !IsServiceMode())
            bar = new Bar(*mainFrame);
    }

    QPointer<BatchControlView> m_control;
    QPointer<BatchDatabaseView> m_database;
    const std::shared_ptr<void> m_services = ConnectBatchServices();
    Connection<BatchWindows> m_windows{*this};
    Connection<SessionDialogs> m_dialogs{*this};
};

} // namespace

std::shared_ptr<void> RegisterBatchManager()
{
    return std::make_shared<BatchFeature>();
}
