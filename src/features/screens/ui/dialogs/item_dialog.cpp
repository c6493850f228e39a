#include "features/screens/ui/dialogs/item_dialog.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/rights.h"
#include "features/screens/texts.h"
#include "features/screens/ui/dialogs/list_item_dialogs.h"
#include "features/screens/ui/dialogs/plain_item_dialogs.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/settings_controls.h"
#include "workbench/texts.h"

#include <bit>

namespace {

constexpr int NumberWidth = 7;

std::optional<double> NumberOf(const QString& entry)
{
    bool isNumber = false;
    const double value = ParseFloatValue(entry, &isNumber);
    return isNumber ? std::optional(value) : std::nullopt;
}

int ToCoordinate(double value)
{
    return static_cast<int>(std::clamp<double>(value, -MaxScreenCoordinate, MaxScreenCoordinate));
}

void ChooseAccessGroups(int& accessGroups)
{
    XCheckBoxSelect dialog;
    for (int group = 0; group < AccessGroupRightCount; ++group)
        dialog.rows.push_back({(accessGroups >> group & 1) != 0, {Format("%s %d", text::AccessGroup, group + 1)}});
    if (dialog.DoModal() != IdOk)
        return;
    for (int group = 0; group < AccessGroupRightCount; ++group)
        accessGroups = (accessGroups & ~(1 << group)) | dialog.rows[group].state << group;
}

} // namespace

ItemDialog::ItemDialog(const UiText& title, const SWItemInfo& item, const ItemContext& context)
    : XDialog(title), m_item(item), m_context(context),
      m_customColours(ToCustomColours(context.project.settings.userColors))
{
    SetHelpContext(text::ScreenEditorTopic.id);
}

bool ItemDialog::OnValidate()
{
    if (m_customColours != ToCustomColours(m_context.project.settings.userColors))
        m_context.project.settings.userColors = ToUserColors(m_customColours);
    Finish();
    return true;
}

Field<XEdit> ItemDialog::AddNumber(Form form, int id, const UiText& label, Bound<double> value, int length)
{
    const auto shown = [value] { return FloatToString(static_cast<float>(value.get())); };
    const auto store = [value, shown](const QString& entry) {
        if (entry != shown())
            value.set(ParseFloatValue(entry));
    };
    const Field<XEdit> field = form.Edit(id, label, {shown, store});
    // What a drag or a file has given is not cut.
    field.MaxLength(std::max(length, static_cast<int>(shown().size()))).Width(std::max(length, NumberWidth));
    return field.Check([field] { return NumberOf(field->text()).has_value(); }, text::InvalidInput);
}

Bound<double> ItemDialog::Coordinate(int& variable)
{
    return {[&variable] { return variable; }, [&variable](double value) { variable = ToCoordinate(value); }};
}

Form ItemDialog::AddPosition(int length)
{
    Form position = Body().Group("Position");
    const Field<XEdit> left = AddNumber(position, IdLeft, "Left:", Coordinate(m_item.left), length);
    AddNumber(position.Beside(left), IdTop, "Top:", Coordinate(m_item.top), length);
    return position;
}

void ItemDialog::AddSize(Form position)
{
    const bool isText = m_item.type == SWItemType::Text;
    m_width = AddNumber(position, IdWidth, "Width:", Coordinate(m_item.width),
                        isText ? WideCoordinateLength : CoordinateLength);
    if (!isText)
        m_height =
            AddNumber(position.Beside(m_width), IdHeight, "Height:", Coordinate(m_item.height), CoordinateLength);
}

Field<QCheckBox> ItemDialog::AddKeepAspect(Form position, const UiText& caption, std::optional<float> ratio)
{
    const Field<QCheckBox> keep = position.Check(IdKeepAspect, caption, FlagBit(m_item.style, SWStyle::KeepAspect));
    const auto follow = [this, keep, ratio] {
        if (keep->isChecked() && ratio)
            FollowWidth(*ratio);
    };
    m_width.OnChange(follow);
    m_height.EnabledIf([keep] { return !keep->isChecked(); });
    return keep.OnChange(follow);
}

void ItemDialog::FollowWidth(float ratio)
{
    if (const std::optional<double> width = NumberOf(m_width->text()))
        m_height->setText(QString::number(ToCoordinate(*width / ratio)));
}

Field<XComboBox> ItemDialog::AddChannel(Form form, int id, const UiText& label, int& number)
{
    return form.Choice(id, label,
                       {[&number] { return std::max(number, 1) - 1; }, [&number](int index) { number = index + 1; }},
                       ChannelChoiceLines(m_context.project));
}

Field<XComboBox> ItemDialog::AddLevel(Form form, int levelCount)
{
    return form.Choice(IdLevel, "Level:", m_item.alarmLevel, NumberTexts(1, levelCount) << LoadResourceText(text::All));
}

Field<XColorButton> ItemDialog::AddColor(Form form, int id, const UiText& label, Color& color, bool projectColors)
{
    const Field<XColorButton> button = form.Colour(id, label, color);
    if (projectColors)
        button->customColours = &m_customColours;
    return button;
}

void ItemDialog::AddLineWidth(Form form, const UiText& label)
{
    form.ChoiceOfValues(IdLineWidth, label, m_item.lineWidth, NumberItems(1, MaxScreenLineWidth));
}

Field<XEdit> ItemDialog::AddPictureFile(Form form, int id, int browseId, const UiText& label, QString& file)
{
    const Field<XEdit> edit = form.Edit(id, label, file);
    form.Beside(edit).BrowseButton(browseId, [edit] {
        if (const QString chosen = SelectImageFile(); !chosen.isEmpty())
            edit->setText(chosen);
    });
    return edit;
}

void ItemDialog::AddAccessRightsButton()
{
    AddButton(IdAccessRights, "Access rights...", [this] { ChooseAccessGroups(m_item.accessGroups); });
}

Bound<int> ItemDialog::ByValue()
{
    return {[this] { return m_item.style.Has(SWStyle::ByValue) ? 1 : 0; },
            [this](int index) { m_item.style.Assign(SWStyle::ByValue, index == 1); }};
}

Bound<int> ItemDialog::FlagField(SWFlag mask)
{
    const int shift = std::countr_zero(static_cast<unsigned>(mask));
    return {[this, mask, shift] { return static_cast<int>((m_item.flags & mask).Raw() >> shift); },
            [this, mask, shift](int number) {
                m_item.flags.Clear(mask);
                m_item.flags.Set(Flags<SWFlag>::FromRaw(static_cast<unsigned>(number) << shift));
            }};
}

std::unique_ptr<ItemDialog> MakeItemDialog(const SWItemInfo& item, const ItemContext& context)
{
    switch (item.type) {
    case SWItemType::Text:
        return std::make_unique<DialogSWEditorText>(item, context);
    case SWItemType::Led:
        return std::make_unique<DialogSWEditorLED>(item, context);
    case SWItemType::Line:
        return std::make_unique<DialogSWEditorLine>(item, context);
    case SWItemType::Rectangle:
        return std::make_unique<DialogSWEditorRectangle>(item, context);
    case SWItemType::Circle:
        return std::make_unique<DialogSWEditorCircle>(item, context);
    case SWItemType::Bitmap:
        return std::make_unique<DialogSWEditorBitmap>(item, context);
    case SWItemType::BarGraph:
        return std::make_unique<DialogSWEditorBarGraph>(item, context);
    case SWItemType::AnalogMeter:
        return std::make_unique<DialogSWEditorAnalogMeter>(item, context);
    case SWItemType::Button:
        return std::make_unique<DialogSWEditorButton>(item, context);
    case SWItemType::MultiBitmap:
        return std::make_unique<DialogSWEditorMultiBitmap>(item, context);
    case SWItemType::Video:
        return std::make_unique<DialogSWEditorVideo>(item, context);
    case SWItemType::Slider:
        return std::make_unique<DialogSWEditorSlider>(item, context);
    case SWItemType::Trend:
        return std::make_unique<DialogSWEditorTrend>(item, context);
    case SWItemType::Report:
        return std::make_unique<DialogSWEditorRA>(item, context);
    default:
        return nullptr;
    }
}
