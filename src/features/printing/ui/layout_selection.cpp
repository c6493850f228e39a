#include "features/printing/ui/layout_selection.h"

#include "common/log/service_message.h"
#include "common/system/program_folders.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/files/texts.h"
#include "engine/settings/startup/program_paths.h"
#include "features/printing/paint/layout_file.h"
#include "features/printing/texts.h"
#include "toolkit/dialogs/multi_input_dialog.h"
#include "toolkit/dialogs/time_dialog.h"
#include "workbench/texts.h"

#include <QRadioButton>

namespace {

constexpr int MostPages = 15;
constexpr double ShortestSpan = 0.001;
constexpr double LongestSpan = 1'000'000;

QString AskLayoutFile()
{
    return ChooseFile(LayoutFilePrompt(FilePrompt::Kind::Open, text::LoadPrintLayoutTitle));
}

/// Empty when cancelled.
QString FileOf(SelectLayout::Choice choice, const QString& defaultFile)
{
    if (choice == SelectLayout::Choice::Standard)
        return GetProgramPath(ProgramPath::StandardGraphLayout);
    return choice == SelectLayout::Choice::Default ? defaultFile : AskLayoutFile();
}

/// Null when cancelled, and after a message.
std::shared_ptr<FilledLayout> LoadChosenLayout(const QString& file)
{
    if (file.isEmpty())
        return nullptr;
    if (std::optional<Layout> layout = LoadLayout(file))
        return std::make_shared<FilledLayout>(std::move(*layout));
    ServiceMessage(text::PrintLayoutNotLoaded);
    return nullptr;
}

} // namespace

SelectLayout::SelectLayout(const LayoutRequest& request, bool hasDefault, bool hasCurrent)
    : XDialog("Select layout for output"), choice(hasCurrent   ? Choice::Current
                                                  : hasDefault ? Choice::Default
                                                               : Choice::None)
{
    SetHelpContext(text::PrintLayoutTopic.id);
    const auto choices = Body().Radios({}, choice,
                                       {{IdNone, "No layout"},
                                        {IdStandard, "Standard layout"},
                                        {IdFromDisk, "Load layout (from disk)"},
                                        {IdDefault, "Default layout"},
                                        {IdCurrent, "Current layout"}});
    choices->Button(static_cast<int>(Choice::Default))->setEnabled(hasDefault);
    choices->Button(static_cast<int>(Choice::Current))->setEnabled(hasCurrent);
    if (!request.options)
        return;
    AddButton(IdOptions, "Options...", [request] {
        if (DialogSelectLayoutOptions dialog(request.project, *request.options); dialog.DoModal() == IdOk)
            *request.options = dialog.options;
    });
}

DialogSelectLayoutOptions::DialogSelectLayoutOptions(const CProject* project, const LayoutPrintOptions& preset)
    : XDialog("Print options"), options(preset),
      m_resolution(project ? GetTimeResolution(*project) : TimeLayout::DateTime)
{
    TrendPrintOptions& pages = options.pages;
    Form paging = Body().Row();
    const auto mode = paging.Radios({}, pages.splitMode,
                                    {{IdByCount, "Fixed number of pages:"}, {IdByTime, "Fixed time range per page:"}});
    Form values = paging.Column();
    values.ChoiceOfValues(IdPages, {}, pages.pageCount, NumberItems(1, MostPages)).EnabledIf(mode->Button(0));
    const auto span = values.Number(IdSpan, {}, pages.pageSpanValue);
    span.Range(ShortestSpan, LongestSpan).EnabledIf(mode->Button(1));
    values.Beside(span).Choice(IdUnit, {}, pages.pageSpanUnit, {"S", "M", "H"});
    Body().Check(IdFast, "Fast printout: (Not each scan)", pages.optionBit);
    if (options.withoutRange)
        return;
    Form range = Body().Group("Print range:", IdRange);
    m_start = range.Display(IdStartTime, "Start time:");
    m_end = range.Display(IdEndTime, "End time:");
    range.Button(
        IdSetRange, "Set time range...", [this] { ChooseRange(); }, Icon::Clock);
    ShowRange();
}

void DialogSelectLayoutOptions::ChooseRange()
{
    if (RunTimeDialog(options.range.first, options.range.last,
                      {static_cast<TimeDialogType>(m_resolution), options.relativeTime}))
        ShowRange();
}

void DialogSelectLayoutOptions::ShowRange()
{
    const TimeBase base = options.relativeTime ? TimeBase::ZeroBased : TimeBase::Calendar;
    m_start->setText(FormatDateTime(options.range.first, m_resolution, MonthStyle::Configured, base));
    m_end->setText(FormatDateTime(options.range.last, m_resolution, MonthStyle::Configured, base));
}

bool LayoutSelection::GetLayoutSelection(PageLayoutPtr& layout, const LayoutRequest& request)
{
    const auto use = request.project ? std::make_unique<ProjectUse>(*request.project) : nullptr;
    const auto current = std::dynamic_pointer_cast<const FilledLayout>(layout);
    const QString defaultFile =
        request.project ? request.project->settings.defaultPrintLayouts.at(static_cast<int>(request.slot)) : QString();
    SelectLayout dialog(request, !defaultFile.isEmpty(), current != nullptr);
    if (dialog.DoModal() != IdOk)
        return false;
    if (dialog.choice == SelectLayout::Choice::None) {
        layout = nullptr;
        return true;
    }

    const auto chosen = dialog.choice == SelectLayout::Choice::Current
                            ? std::make_shared<FilledLayout>(*current)
                            : LoadChosenLayout(FileOf(dialog.choice, defaultFile));
    if (chosen && request.singleFrameOnly && chosen->IsMultiFrame()) {
        ServiceMessage(text::GridMultipleFrames);
        return false;
    }
    if (!chosen || !AskLayoutInputTexts(chosen->layout, chosen->inputTexts))
        return false;
    layout = chosen;
    return true;
}

FilePrompt LayoutFilePrompt(FilePrompt::Kind kind, const Text& title)
{
    return {.kind = kind,
            .title = title,
            .startFolder = GetProgramFolders().layouts,
            .description = text::FilterPrinterLayouts,
            .pattern = "*.ply",
            .defaultExtension = "ply"};
}

std::optional<Layout> SelectAndLoadLayout()
{
    const QString file = AskLayoutFile();
    return file.isEmpty() ? std::nullopt : LoadLayout(file);
}

bool AskLayoutInputTexts(const Layout& layout, QStringList& texts)
{
    if (layout.InputFieldCount() == 0)
        return true;
    XMultiInputDialog dialog;
    std::vector<std::ptrdiff_t> entryOfField;
    for (const LayoutItem& item : layout.items) {
        if (item.type != LayoutItemType::InputField)
            continue;
        const auto entry =
            std::ranges::find(dialog.entries, item.text, &XMultiInputInfo::label) - dialog.entries.begin();
        if (entry == std::ssize(dialog.entries))
            dialog.entries.push_back({item.text, texts.value(std::ssize(entryOfField))});
        entryOfField.push_back(entry);
    }
    if (dialog.DoModal() != IdOk)
        return false;
    texts.clear();
    for (const std::ptrdiff_t entry : entryOfField)
        texts.append(dialog.entries[entry].value);
    return true;
}
