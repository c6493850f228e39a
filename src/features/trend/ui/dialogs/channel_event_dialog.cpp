#include "features/trend/ui/dialogs/channel_event_dialog.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "features/trend/paint/state/graph_state.h"
#include "features/trend/texts.h"
#include "toolkit/paint/qt_geometry.h"

#include <QRandomGenerator>
#include <QScopedValueRollback>

#include <algorithm>

namespace {

constexpr int IdColor = 3205;
constexpr int IdPlacement = 3206;
constexpr int IdUser = 3888;
constexpr int MaxTextLength = 255;
constexpr int FewestScans = 10;
constexpr int RandomLimit = 32768;
constexpr int TextLines = 3;
constexpr int ScansDigits = 8;
constexpr int DialogWidth = 560;
constexpr Color NoEventColor = Rgb(192, 192, 192);

int scansAroundCursor = 100;

QString UserLine(const ChannelEventInfo& event)
{
    return event.userId.isEmpty() ? event.userName : Format("%s (%s)", event.userName, event.userId);
}

} // namespace

ChannelEventDialog::ChannelEventDialog(ChannelEventEdit& edit, const GraphState& state,
                                       std::optional<ChannelEventRef> preselected)
    : XDialog("Channel events", nullptr, DialogButtons::OkCancelHelp), m_edit(edit)
{
    SetHelpContext(text::OfflineTrendTopic.id);
    AddNewEventButtons(state);
    const Form properties = Body().Group("Event properties:");
    AddEventList(properties);
    AddProperties(properties);
    AddCursorButtons(state.cursors[0].on);
    SetInitialSize(DialogWidth);
    FillEventList(preselected);
}

ChannelEventRef ChannelEventDialog::Current() const
{
    const int line = m_list->currentIndex();
    return line >= 0 && line < std::ssize(m_listed) ? m_listed[line] : ChannelEventRef();
}

int ChannelEventDialog::ScansAroundCursor()
{
    return scansAroundCursor;
}

void ChannelEventDialog::AddNewEventButtons(const GraphState& state)
{
    Form row = Body().Group("New event:").Row();
    const auto add = [&](int id, const char* caption, const GraphCursor& cursor) {
        const auto addEvent = [this, channel = cursor.channel, time = cursor.time] {
            FillEventList(m_edit.Add(channel, time));
        };
        row.Button(id, caption, addEvent).SetEnabled(cursor.on);
    };
    add(IdAddAtCursor1, "Add event at cursor 1", state.cursors[0]);
    add(IdAddAtCursor2, "Add event at cursor 2", state.cursors[1]);
}

void ChannelEventDialog::AddEventList(Form form)
{
    m_list = form.Choice(IdEventList, "Channel event:", {}, {}).EnabledIf([this] { return !m_listed.empty(); });
    m_list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_list.OnChange([this] { ShowCurrentEvent(); });
    const auto filter = form.Edit(IdFilter, "Filter:");
    const auto applyFilter = [this](const QString& text) {
        m_filter = text;
        FillEventList();
    };
    Form beside = form.Beside(filter);
    beside.Button(IdSetFilter, "Set filter", [=] { applyFilter(filter->text()); });
    beside.Button(IdResetFilter, "Reset filter", [=] { applyFilter({}); });
}

void ChannelEventDialog::AddProperties(Form form)
{
    const auto changeable = [this] { return m_edit.MayChange(Current()); };
    m_text = form.MultiLine(IdText, "Event text:", {}, TextLines).MaxLength(MaxTextLength).EnabledIf(changeable);
    m_text.OnChange([this] { OnTextChanged(); });
    m_color = form.Colour(IdColor, "Text color:").EnabledIf(changeable);
    connect(m_color, &XColorButton::ColourChosen, SignalContext(), [this] { OnColorChosen(); });
    m_placement = form.Choice(IdPlacement, "Text adjustment:", {},
                              {"Left below cursor", "Left above cursor", "Right below cursor", "Right above cursor",
                               "Center above cursor", "Center below cursor", "Center top", "Center bottom",
                               "Vertical up", "Vertical down"});
    m_placement.EnabledIf(changeable).OnChange([this] {
        if (ChannelEventInfo* event = EditedEvent())
            event->symbol = m_placement->currentIndex();
    });
    m_user = form.Display(IdUser, "Added by user:");

    Form row = form.Row().EnabledIf([this] { return !m_listed.empty() && ChannelEventEdit::MayRemove(); });
    row.Button(IdRemove, "Remove event", [this] {
        m_edit.Remove(Current());
        FillEventList();
    });
    row.Button(IdRemoveAll, "Remove all events", [this] {
        m_edit.RemoveAll();
        FillEventList();
    });
}

void ChannelEventDialog::AddCursorButtons(bool cursor2Usable)
{
    Form group = Body().Group("Set cursor to event:");
    const auto scans = group.Edit(IdScans, "Scans around cursor position:").Width(ScansDigits);
    scans->setText(QString::number(scansAroundCursor));
    Form row = group.Row().EnabledIf([this] { return !m_listed.empty(); });
    const auto add = [&](int id, const char* caption) {
        return row.Button(id, caption, [this, id, scans] {
            scansAroundCursor = std::max(LeadingInt(scans->text()), FewestScans);
            EndDialog(id);
        });
    };
    add(IdSetCursor1, "Set cursor 1");
    add(IdSetCursor2, "Set cursor 2").SetEnabled(cursor2Usable);
}

void ChannelEventDialog::FillEventList(std::optional<ChannelEventRef> preselected)
{
    m_listed.clear();
    m_list->clear();
    QStringList lines;
    for (const ChannelEventListEntry& entry : ListChannelEvents(m_edit.Project(), m_filter)) {
        m_listed.push_back(m_edit.RefOf(entry));
        lines << QString(entry.text).replace(u'\n', u' ');
    }
    m_list->addItems(lines);
    const auto wanted = std::ranges::find(m_listed, preselected.value_or(ChannelEventRef()));
    m_list->setCurrentIndex(wanted == m_listed.end() ? 0 : static_cast<int>(wanted - m_listed.begin()));
    ShowCurrentEvent();
}

void ChannelEventDialog::ShowCurrentEvent()
{
    const QScopedValueRollback showing(m_showing, true);
    const ChannelEventInfo* current = m_edit.Find(Current());
    const ChannelEventInfo event =
        current ? *current : ChannelEventInfo{.text = {}, .color = NoEventColor, .userName = {}, .userId = {}};
    m_text->setPlainText(event.text);
    m_color->SetColour(ToQColor(event.color));
    m_placement->setCurrentIndex(event.symbol);
    m_user.SetVisible(!event.userName.isEmpty())->setText(UserLine(event));
    UpdateRules();
}

ChannelEventInfo* ChannelEventDialog::EditedEvent() const
{
    return !m_showing && m_edit.MayChange(Current()) ? m_edit.Find(Current()) : nullptr;
}

void ChannelEventDialog::OnTextChanged()
{
    ChannelEventInfo* event = EditedEvent();
    if (!event)
        return;
    event->text = m_text->toPlainText();
    ChannelEventListEntry entry{{}, Current().channelNumber, event};
    UpdateChannelEventText(m_edit.Project(), entry);
    m_list->setItemText(m_list->currentIndex(), entry.text.replace(u'\n', u' '));
}

void ChannelEventDialog::OnColorChosen()
{
    ChannelEventInfo* event = EditedEvent();
    if (!event)
        return;
    event->color = ShiftEventColor(ToColor(m_color->Colour()), QRandomGenerator::global()->bounded(RandomLimit));
    m_color->SetColour(ToQColor(event->color));
}
