#include "features/project_editor/ui/project/defaults/trend_page.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "features/project_editor/ui/project/texts.h"
#include "features/window_layouts/project_window_manager.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/settings_controls.h"
#include "workbench/dialogs/small_dialogs.h"

namespace {

constexpr int ProjectLayout = 0;
constexpr int GlobalLayout = 1;
constexpr int WindowPercent = 0;

/// Every edit goes into the lines at once.
class PDTrendListCtrl : public DialogListCtrl {
public:
    PDTrendListCtrl(const CProject& project, std::vector<TripLineInfo>& lines) : m_lines(lines)
    {
        for (const Channel& channel : project.channels)
            m_references += Format("%03d: %s", channel.number, channel.settings.tag);
        AddColumn("#", 40, Qt::AlignHCenter);
        AddColumn("Active", 65, Qt::AlignHCenter);
        AddColumn("Reference", 192, Qt::AlignHCenter);
        AddColumn("Value", 80);
        AddColumn("Color", 70);
        AddColumn("Split screen", 90);
        Fill();
    }

    QSize sizeHint() const override { return {DialogListCtrl::sizeHint().width(), 150}; }

    void AddLine()
    {
        CommitEdit();
        m_lines.emplace_back();
        Fill();
    }

    void DeleteLines()
    {
        CommitEdit();
        const int count = GetItemCount();
        std::vector<std::uint8_t> chosen(count);
        SelectLinesOptions options;
        options.caption = "Delete lines";
        options.flags = SelectLinesFlag::PresetRange;
        options.firstLine = 1;
        options.lastLine = count;
        if (!ShowSelectLinesDialog(chosen, count, options).applied)
            return;
        for (int row = count - 1; row >= 0; --row) {
            if (chosen[row])
                m_lines.erase(m_lines.begin() + row);
        }
        Fill();
    }

protected:
    void OnCellCheckChanged(int row, int, bool checked) override { m_lines.at(row).active = checked; }

    void OnColumnClicked(int) override
    {
        for (int row = 0; row < GetItemCount(); ++row)
            m_lines.at(row).active = IsCellChecked(row, Active);
    }

    void OnCellChoiceSelected(int row, int column, int index) override
    {
        TripLineInfo& line = m_lines.at(row);
        if (column == SplitScreen) {
            line.splitScreen = index;
            return;
        }
        line.reference = index;
        if (index == WindowPercent) {
            line.value = TripLineInfo().value;
            SetCellText(row, Value, FloatToString(line.value));
        }
    }

    bool OnCellEditEnd(int row, int, QString& text) override
    {
        TripLineInfo& line = m_lines.at(row);
        bool clean = true;
        const auto value = static_cast<float>(ParseFloatValue(text, &clean));
        if (!clean)
            BeepDefault();
        else if (text != FloatToString(line.value))
            line.value = line.reference == WindowPercent ? std::clamp(value, 0.0f, 100.0f) : value;
        text = FloatToString(line.value);
        return true;
    }

    bool OnCellButton(int row, int, QString&) override
    {
        TripLineInfo& line = m_lines.at(row);
        if (DialogColor dialog(line.color); dialog.exec() == QDialog::Accepted) {
            line.color = dialog.GetColor();
            SetCellTextColors(row, Colour, {}, {}, line.color);
        }
        return false;
    }

private:
    using enum DialogPDTrend::Column;

    void Fill()
    {
        constexpr int DropDownRows = 20;
        const QStringList screens{"All", "1", "2", "3", "4", "5"};
        DeleteAllRowsAndData();
        for (const TripLineInfo& line : m_lines) {
            const int row = AddRow({Format(" %d", GetItemCount() + 1), {}, {}, FloatToString(line.value)});
            SetCellCheck(row, Active, line.active);
            SetCellCombo(row, Reference, true, m_references, DropDownRows, line.reference);
            SetCellEditable(row, Value);
            SetCellTextColors(row, Colour, {}, {}, line.color);
            SetCellButton(row, Colour, ButtonZone::RightEnd);
            SetCellCombo(row, SplitScreen, true, screens, DropDownRows, line.splitScreen);
        }
    }

    std::vector<TripLineInfo>& m_lines;
    QStringList m_references{"Window [%]"};
};

} // namespace

DialogPDTrend::DialogPDTrend(const SettingsAccess& access, ProjectSettings& settings) : XPropertyPage("Trend windows")
{
    SetHelpContext(text::ProjectDefaultsTopic.id);
    for (const int kind : {ProjectLayout, GlobalLayout}) {
        const CProject* owner = kind == ProjectLayout ? &access.document : nullptr;
        for (const QString& name : Connected<WindowLayouts>().LayoutNames(owner)) {
            m_layoutNames += name;
            m_layoutReferences += JoinLayoutReference({name, kind == GlobalLayout});
        }
    }

    Form form = Body().Column().EnabledIf([editable = access.mayEditBase] { return editable; });
    Form online = form.Group("Online trend window settings:");
    AddLayout(online.Row(), IdOnline, "Window layout at start of measurement:", settings.onlineLayout);
    AddTimeSpan(online.Row(), IdOnline, settings.presetTimes.online);

    Form offline = form.Group("Offline trend window settings:");
    AddLayout(offline.Row(), IdOffline, "Window layout for offline graphic:", settings.offlineLayout);
    AddTimeSpan(offline.Row(), IdOffline, settings.presetTimes.offline)
        .Radios({}, settings.presetTimes.offlineFromEnd, {{IdFromStart, "From start"}, {IdFromEnd, "From end"}},
                Qt::Horizontal);

    AddTripLines(form.Group("Trip lines:"), access.edited, settings.tripLines);
}

void DialogPDTrend::AddLayout(Form row, const GroupIds& ids, const char* caption, StartLayout& layout)
{
    const auto on = row.Check(ids.useLayout, caption).SetEnabled(!m_layoutNames.isEmpty());
    on->setChecked(layout.enabled && !m_layoutNames.isEmpty());
    const auto list = row.Choice(ids.layout, {}, {}, m_layoutNames).EnabledIf(on);
    const QString reference = JoinLayoutReference(SplitLayoutReference(layout.reference));
    list->setCurrentIndex(static_cast<int>(m_layoutReferences.indexOf(reference)));
    // A choice whose layout is not on offer, as when its file cannot be read, stays as it is stored.
    AddExchange({}, [this, on, list, &layout] {
        if (!m_layoutNames.isEmpty())
            layout.enabled = on->isChecked();
        if (list->currentIndex() >= 0)
            layout.reference = m_layoutReferences.at(list->currentIndex());
    });
}

Form DialogPDTrend::AddTimeSpan(Form row, const GroupIds& ids, PresetTimeSpan& span)
{
    const auto on = row.Check(ids.useSpan, "Default x-axis time span:", span.enabled);
    Form rest = row.Row().EnabledIf(on);
    rest.Number(ids.span, {}, span.amount);
    rest.Choice(ids.unit, {}, span.unit, TimeUnitChoices()).Width(4);
    row.Stretch();
    return rest;
}

void DialogPDTrend::AddTripLines(Form form, const CProject& project, std::vector<TripLineInfo>& lines)
{
    const auto list = form.Add(IdTripLines, new PDTrendListCtrl(project, lines));
    AddExchange({}, [list] { list->CommitEdit(); });
    Form buttons = form.Row();
    buttons.Button(IdAddLine, "Add trip line", [list] { list->AddLine(); });
    buttons.Button(IdDeleteLines, "Delete trip line...", [list] { list->DeleteLines(); });
}
