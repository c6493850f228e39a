#include "features/scripting/ui/scripting_feature.h"

#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/scripting/script_languages.h"
#include "features/scripting/script_state.h"
#include "features/scripting/ui/window_methods.h"
#include "toolkit/printing/print_server.h"
#include "toolkit/printing/printers.h"

#include <QPrinter>

ScriptingFeature::ScriptingFeature()
{
    ScriptObject& zelk = TheScriptLanguages().Zelk();
    zelk.AddMethods(script::DialogMethods());
    zelk.AddMethods(script::RequestMethods());
    zelk.AddMethods(script::TrendMethods());
    zelk.AddMethods(script::WindowMethods());
    zelk.AddMethods(script::StatusWindowMethods());
}

bool ScriptingFeature::EditConfiguration(const CProject& project, const std::function<void(ConfigSession&)>& change)
{
    for (XView* view : AllViews()) {
        auto* configuration = dynamic_cast<ConfigView*>(view);
        const ConfigSession* session = configuration ? &configuration->Session() : nullptr;
        if (session && !session->closed &&
            (session->document.get() == &project || session->editProject.get() == &project)) {
            configuration->Edit(change);
            return true;
        }
    }
    return false;
}

void ScriptingFeature::OpenRequestWindow(const RequestPrompt& prompt, const QString& script)
{
    m_requestWindow = CreateRequestWindow(prompt, [script] {
        Connected<ScriptHost>().StartScript({.file = script, .context = {.kind = ScriptKind::RequestWindow}});
    });
}

void ScriptingFeature::RaiseStatusWindowEvent(const std::array<int, 4>& values)
{
    TheScriptState().RaiseSelectionEvent(values);
}

std::optional<QString> ScriptingFeature::ChoosePrinter()
{
    const WorkForOthers::Interruption onPurpose;
    if (IsServiceMode() || !CanMakePrinter())
        return std::nullopt;
    QPrinter printer;
    ThePrinters().SelectDefaultPrinter();
    if (!ThePrinters().SelectPrinter(printer, false))
        return std::nullopt;
    return printer.printerName();
}

ScriptingFeature& TheScriptingFeature()
{
    return dynamic_cast<ScriptingFeature&>(Connected<ScriptWindows>());
}
