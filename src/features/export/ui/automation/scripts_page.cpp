#include "features/export/ui/automation/automation_sheet.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/texts.h"
#include "features/export/texts.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "workbench/dialogs/scheduler_dialog.h"
#include "workbench/texts.h"

namespace {

constexpr int LongestNumber = 6;
constexpr int LongestButtonText = 20;
constexpr float ShortestLeadTime = 0.1f;
constexpr QSize ListSize{630, 380};

struct EventRow {
    ScriptEvent event;
    Text label;
    bool hasOption = false;
};

constexpr std::array<EventRow, 15> EventRows{{
    {ScriptEvent::ProjectOpened, text::EventProjectOpened},
    {ScriptEvent::ProjectClosed, text::EventProjectClosed},
    {ScriptEvent::DaqPreparation, text::EventDaqPreparation},
    {ScriptEvent::StartMeasurement, text::EventStartMeasurement},
    {ScriptEvent::BeforeScan, text::EventBeforeScan, true},
    {ScriptEvent::EachScan, text::EventEachScan, true},
    {ScriptEvent::StopMeasurement, text::EventStopMeasurement},
    {ScriptEvent::AutoFileCompleted, text::EventAutoFileCompleted},
    {ScriptEvent::Scheduler, text::EventScheduler, true},
    {ScriptEvent::NewProjectCreated, text::EventNewProject},
    {ScriptEvent::StatusWindowEvent, text::EventStatusWindow},
    {ScriptEvent::ConfigurationSaved, text::EventConfigurationSaved},
    {ScriptEvent::ProjectConfiguration, text::EventProjectConfiguration, true},
    {ScriptEvent::BeforeSavingConfiguration, text::EventBeforeSaving},
    {ScriptEvent::BeforePrinting, text::EventBeforePrinting},
}};

class ScriptListCtrl : public XListCtrl {
public:
    explicit ScriptListCtrl(ScriptSettings& settings) : m_settings(settings)
    {
        gridLines = keyboardNavigation = true;
        setMinimumSize(ListSize);
        AddColumn(LoadResourceText(text::ScriptTypeColumn), 160);
        AddColumn(LoadResourceText(text::ScriptPathColumn), 205);
        AddColumn(LoadResourceText(text::ScriptOptionsColumn), 165);
        AddColumn(LoadResourceText(text::ScriptModeColumn), 90);
        for (const EventRow& row : EventRows)
            AddEventRow(row);
    }

    void Store()
    {
        CommitEdit();
        for (int row = 0; row < GetItemCount(); ++row) {
            ScriptEventEntry& entry = m_settings[EventRows[row].event];
            entry.enabled = IsCellChecked(row, EventColumn);
            entry.file = GetCellText(row, FileColumn);
        }
    }

protected:
    bool OnCellButton(int row, int column, QString& text) override
    {
        if (column == FileColumn) {
            text = SelectScriptFile();
            return !text.isEmpty();
        }
        if (column != OptionColumn)
            return false;
        EditOption(EventRows[row].event);
        text = OptionText(EventRows[row].event);
        return true;
    }

    void OnCellChoiceSelected(int row, int /*column*/, int index) override
    {
        m_settings[EventRows[row].event].mode = ScriptMode{index};
    }

private:
    enum Column {
        EventColumn,
        FileColumn,
        OptionColumn,
        ModeColumn
    };

    void AddEventRow(const EventRow& event)
    {
        const UiTexts modes{text::GridStandard, text::Server, text::ClientButton, text::All};
        const ScriptEventEntry& entry = m_settings[event.event];
        const int row = AddRow({LoadResourceText(event.label), entry.file, OptionText(event.event)});
        SetCellCheck(row, EventColumn, entry.enabled);
        SetCellEditable(row, FileColumn);
        SetCellButton(row, FileColumn, ButtonZone::RightEnd);
        SetCellButton(row, OptionColumn, ButtonZone::RightEnd);
        EnableCellButton(row, OptionColumn, event.hasOption);
        SetCellCombo(row, ModeColumn, true, modes, static_cast<int>(modes.size()), static_cast<int>(entry.mode));
    }

    QString OptionText(ScriptEvent event) const
    {
        if (event == ScriptEvent::EachScan)
            return Format(text::CallInterval, m_settings.scanCallInterval);
        if (event == ScriptEvent::BeforeScan)
            return Format(text::TimeOffset, m_settings.leadTime);
        return event == ScriptEvent::ProjectConfiguration ? m_settings.buttonText : QString();
    }

    void EditOption(ScriptEvent event)
    {
        const auto ask = [](Text caption, int maxLength, const QString& preset) {
            return ShowInputWindow({.caption = caption, .maxLength = maxLength, .preset = preset});
        };
        if (event == ScriptEvent::Scheduler) {
            DialogScheduler(m_settings.schedule).DoModal();
        } else if (event == ScriptEvent::EachScan) {
            if (const auto answer =
                    ask(text::EnterCallInterval, LongestNumber, IntToString(m_settings.scanCallInterval)))
                m_settings.scanCallInterval = std::max(LeadingInt(*answer), 1);
        } else if (event == ScriptEvent::BeforeScan) {
            if (const auto answer = ask(text::EnterTimeOffset, LongestNumber, FloatToString(m_settings.leadTime)))
                m_settings.leadTime = std::max(ShortestLeadTime, static_cast<float>(ParseFloatValue(*answer)));
        } else if (event == ScriptEvent::ProjectConfiguration) {
            if (const auto answer = ask(text::ScriptButtonText, LongestButtonText, {}); answer && !answer->isEmpty())
                m_settings.buttonText = *answer;
        }
    }

    ScriptSettings& m_settings;
};

} // namespace

DialogAutomationScripts::DialogAutomationScripts(ScriptSettings& settings) : XPropertyPage("Scripts")
{
    const auto list = Body().Add(IdList, new ScriptListCtrl(settings));
    AddExchange({}, [list] { list->Store(); });
}
