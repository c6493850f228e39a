#include "features/screens/ui/dialogs/editor_dialogs.h"

#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "features/screens/paint/report_renderer.h"
#include "features/screens/texts.h"
#include "toolkit/dialogs/time_dialog.h"

namespace {

constexpr int TitleLength = 50;

} // namespace

DialogSWPageConfig::DialogSWPageConfig(const SWPageInfo& preset) : XDialog("Page configuration"), page(preset)
{
    SetHelpContext(text::ScreenEditorTopic.id);
    Body().Edit(IdTitle, "Title", page.name).MaxLength(TitleLength);
    Body().Check(IdJumpPage, "Jump page", page.hidden);
}

DialogSWScriptOptions::DialogSWScriptOptions(SWActionInfo& action) : XDialog("Script options")
{
    Body().Edit(IdInformation, "Additional information for script:", action.text);
    Body().Radios(
        {},
        {[&action] { return action.value > 0 ? 1 : 0; },
         [&action](int index) { action.value = static_cast<float>(index); }},
        {{IdLocal, "Run script on local computer"}, {IdServer, "Always run script on server (measurement computer)"}});
}

DialogSWBARA::DialogSWBARA(const CProject& project, const QString& presetName, AnalysisTimeChoice preset)
    : XDialog("Settings for resource analysis"), name(presetName), choice(preset)
{
    const QStringList names = AnalysisNames(project);
    if (!names.contains(name))
        name = names.value(0);
    if (choice.time == 0)
        choice.time = GetLocalTimeSeconds();
    Body().ChoiceOfTexts(IdAnalysis, "Open resource analysis:", name, names);
    Body().Radios({}, choice.fixed,
                  {{IdAsk, "Open time input dialog before running analysis"}, {IdFixed, "Goto fixed date/time:"}});
    Form row = Body().Row();
    const Field<XStatic> shown = row.Display(IdTime, {}, FormatDateTime(choice.time));
    row.Button(IdSetTime, "Set date/time...", [this, shown] {
        if (TimeValue end = choice.time; RunTimeDialog(choice.time, end, {.flags = TimeDialogFlag::SinglePoint}))
            shown->setText(FormatDateTime(choice.time));
    });
}
