#include "features/window_layouts/ui/layout_dialogs.h"

#include "engine/project/model/interfaces/window_layouts.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/lists/dialogs/list_view_selection.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/dialog_helpers.h"

DialogAddPWMLayout::DialogAddPWMLayout(const QStringList& existingNames, bool offerStartLayout)
    : XDialog("Add window layout")
{
    constexpr int MaxNameLength = 50;
    constexpr int NameWidth = 35;
    Body().Combo(IdName, "&Name:", name, existingNames).MaxLength(MaxNameLength).Width(NameWidth);
    Body().Check(IdStartLayout, "Use as default online layout at startup", useAtStart).SetVisible(offerStartLayout);
}

DialogPWMSettings::DialogPWMSettings(ProjectWindowManager list, std::optional<StartLayout> start,
                                     const QStringList& commonNames)
    : XDialog("Window layout settings"), edited(std::move(list)), startLayout(std::move(start))
{
    if (startLayout)
        AddStartLayout(commonNames);
    Form form = Body().Group("Layout settings:").EnabledIf([this] { return !edited.layouts.empty(); });
    m_layout = form.Choice(IdLayout, "Layout:", m_layoutIndex, edited.Names());
    m_radios = form.Radios({}, m_closing,
                           {{IdCloseAll, "Close all windows of all projects before opening this layout"},
                            {IdCloseProject, "Close all windows of the related project before opening this layout"},
                            {IdKeepAll, "Keep all windows open"}});
    if (!startLayout)
        FindControl<QWidget>(*this, IdCloseProject)->hide();
}

void DialogPWMSettings::AddStartLayout(const QStringList& commonNames)
{
    for (const QString& name : edited.Names())
        m_references += JoinLayoutReference({name, false});
    for (const QString& name : commonNames)
        m_references += JoinLayoutReference({name, true});
    LayoutReference chosen = SplitLayoutReference(startLayout->reference);
    // So it is found at the start, too.
    chosen.common |= edited.layouts.empty();
    // The folder that it comes from may be away.
    if (!chosen.name.isEmpty())
        m_references = WithChosen(m_references, {JoinLayoutReference(chosen)});
    m_startIndex = std::max(static_cast<int>(m_references.indexOf(JoinLayoutReference(chosen))), 0);
    QStringList names;
    for (const QString& reference : m_references)
        names += SplitLayoutReference(reference).name;
    Form row = Body().Group("Common settings:", IdStartGroup).Row().EnabledIf([this] { return !m_references.empty(); });
    row.Check(IdUseStartLayout, "Window layout at start of measurement:", startLayout->enabled);
    row.Choice(IdStartLayout, {}, m_startIndex, names);
}

void DialogPWMSettings::OnInitDialog()
{
    if (edited.layouts.empty())
        return;
    ShowClosing();
    connect(&*m_layout, &QComboBox::currentIndexChanged, this, &DialogPWMSettings::ShowClosing);
    connect(&*m_radios, &RadioGroup::IndexChanged, this, [this](int index) {
        if (index >= 0 && m_layout->currentIndex() >= 0)
            edited.layouts[m_layout->currentIndex()].closing = static_cast<LayoutClosing>(index);
    });
}

void DialogPWMSettings::ShowClosing()
{
    if (m_layout->currentIndex() >= 0)
        m_radios->SetIndex(static_cast<int>(edited.layouts[m_layout->currentIndex()].closing));
}

bool DialogPWMSettings::OnValidate()
{
    if (startLayout && !m_references.empty())
        startLayout->reference = m_references.value(m_startIndex);
    return true;
}

std::optional<LayoutChoice> SelectWindowLayout(const std::vector<QStringList>& lists, const UiText& title)
{
    XLVSelectionDialog dialog(title);
    dialog.images = {LoadIcon(Icon::Window), LoadIcon(Icon::Server), LoadIcon(Icon::Group)};
    for (int list = 0; list < std::ssize(lists); ++list) {
        const auto first = std::ssize(dialog.entries);
        for (int index = 0; index < lists[list].size(); ++index) {
            if (lists[list][index] != LastSettingsLayout)
                dialog.entries.push_back({.texts = {lists[list][index]}, .image = list, .value = index});
        }
        std::sort(dialog.entries.begin() + first, dialog.entries.end(), [](const XLVSInfo& a, const XLVSInfo& b) {
            return a.texts.front().compare(b.texts.front(), Qt::CaseInsensitive) < 0;
        });
    }
    if (dialog.DoModal() != IdOk || dialog.chosenEntry < 0)
        return std::nullopt;
    const XLVSInfo& chosen = dialog.entries[dialog.chosenEntry];
    return LayoutChoice{chosen.image, chosen.value};
}
