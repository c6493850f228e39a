#include "features/screens/ui/dialogs/list_item_dialogs.h"

#include "common/format.h"
#include "common/geometry/logical_font.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "engine/project/model/channels/project_channels.h"
#include "features/screens/paint/command.h"
#include "features/screens/ui/dialogs/item_lists.h"
#include "workbench/dialogs/channel_selection_dialog.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/font_choice.h"

namespace {

constexpr int FixedTextLength = 100;
constexpr int MostDecimals = 6;
constexpr int RegisterWidth = 7;
/// The values of a multi-bitmap's two pictures in alarm mode.
constexpr float NoAlarmValue = -1;
constexpr float InAlarmValue = 0.5f;

} // namespace

Form ListItemDialog::AddList(Form form, ItemListCtrl* list, const UiText& add, int deleteId, const UiText& remove)
{
    Form area = form.Column();
    area.Add(IdList, list);
    Form buttons = area.Row();
    buttons.Button(IdAdd, add, [list] {
        list->CommitEdit();
        list->AddEntry();
    });
    buttons.Button(deleteId, remove, [list] {
        list->CommitEdit();
        list->DeleteCheckedEntries();
    });
    buttons.Stretch();
    AddExchange([list] { list->Rebuild(); },
                [list] {
                    list->CommitEdit();
                    list->Rebuild();
                });
    return area;
}

Form ListItemDialog::AddValueList(Form form)
{
    return AddList(form, new SWValueListCtrl(m_item, m_customColours), "Add value", IdDeleteValue, "Delete value");
}

void ListItemDialog::AddActionList(ItemListCtrl* list)
{
    AddList(Body(), list, "Add action", IdRemoveAction, "Remove action");
    AddAccessRightsButton();
}

DialogSWEditorText::DialogSWEditorText(const SWItemInfo& item, const ItemContext& context)
    : ListItemDialog("Text field", item, context)
{
    using enum SWTextSource;
    const SWTextSource source = item.TextSource();
    (source == Register ? m_register : source == Dynamic ? m_dynamicRegister : m_fixedText) = item.text;
    if (source == Channel || source == Dynamic)
        (source == Channel ? m_channel : m_dynamicChannel) = item.channel;

    Form position = AddPosition(WideCoordinateLength);
    AddSize(position);
    AddSources(Body());
    AddLook(position);
    AddButton(IdFont, "Text font...", [this] { ChooseFont(); });
}

void DialogSWEditorText::AddSources(Form form)
{
    using enum SWTextSource;
    m_source = form.Radios({}, m_item.mode,
                           {{IdText, "Text:"},
                            {IdChannelValue, "Channel value:"},
                            {IdRegister, "Register:"},
                            {IdDynamic, "Dynamic text:"}},
                           Qt::Horizontal);
    const auto chosen = [this](SWTextSource source) { return m_source->Button(static_cast<int>(source)); };
    form.Edit(IdFixedText, "Text:", m_fixedText).MaxLength(FixedTextLength).EnabledIf(chosen(Fixed));
    const auto channel = AddChannel(form, IdChannel, "Channel value:", m_channel).EnabledIf(chosen(Channel));
    form.Beside(channel).Check(IdAppendUnit, "Append unit", Flag(SWFlag::TextUnit));
    const auto number =
        form.Edit(IdRegisterNumber, "Register:", m_register).Width(RegisterWidth).EnabledIf(chosen(Register));
    form.Beside(number).Choice(IdDecimals, "Decimal places:", m_item.option, NumberTexts(0, MostDecimals));

    Form dynamic = form.Group("Dynamic text").EnabledIf(chosen(Dynamic));
    float& reference = m_item.values[SWItemInfo::FollowsRegister];
    const auto follows = dynamic.Radios({},
                                        {[&reference] { return reference == 1 ? 1 : 0; },
                                         [&reference](int index) { reference = static_cast<float>(index); }},
                                        {{IdOfChannel, "Channel:"}, {IdOfRegister, "Register:"}}, Qt::Horizontal);
    AddChannel(dynamic, IdDynamicChannel, "Channel:", m_dynamicChannel).EnabledIf(follows->Button(0));
    dynamic.Edit(IdDynamicRegister, "Register:", m_dynamicRegister).Width(RegisterWidth).EnabledIf(follows->Button(1));
    AddValueList(dynamic);
}

void DialogSWEditorText::AddLook(Form form)
{
    const auto alignment =
        form.Choice(IdAlignment, "Alignment:", FlagField(SWFlag::TextAlignment), {"Left", "Decimal point", "Right"});
    const auto isAligned = [alignment](SWTextAlignment wanted) {
        return alignment->currentIndex() == static_cast<int>(wanted);
    };
    alignment.VisibleIf([this] { return IsSource(SWTextSource::Channel) || IsSource(SWTextSource::Register); });
    float& offset = m_item.values[SWItemInfo::PointOffset];
    const Bound<QString> offsetText{
        [&offset] { return Format("%.0f", std::trunc(offset)); },
        [&offset](const QString& entry) { offset = static_cast<float>(ParseFloatValue(entry)); }};
    form.Beside(alignment).Edit(IdPointOffset, "DP offset:", offsetText).Width(RegisterWidth).EnabledIf([isAligned] {
        return isAligned(SWTextAlignment::DecimalPoint);
    });

    Form row = form.Row();
    const auto frame = row.Check(IdFrame, "Use frame:", Flag(SWFlag::TextFrame));
    AddColor(row, IdColor, {}, m_item.frameColor).EnabledIf(frame);
    row.Check(IdFill, "Fill:", Flag(SWFlag::TextFill)).EnabledIf(frame);
    AddColor(row, IdFillColor, {}, m_item.fillColor).EnabledIf(frame);
    row.Stretch();
    m_width.EnabledIf([frame, isAligned] { return frame->isChecked() || isAligned(SWTextAlignment::Right); });
}

void DialogSWEditorText::ChooseFont()
{
    LogicalFont font = MakeItemFont(m_item.fontFace, m_item.fontHeight, m_item.fontStyle);
    font.weight = std::max(font.weight, LogicalFont::NormalWeight);
    if (!ChooseFontAndColor(font, m_item.color))
        return;
    m_item.fontFace = font.faceName;
    m_item.fontHeight = font.height;
    m_item.fontStyle.Assign(SWFontStyle::Bold, font.weight >= LogicalFont::BoldWeight);
    m_item.fontStyle.Assign(SWFontStyle::Italic, font.italic != 0);
    m_item.fontStyle.Assign(SWFontStyle::Underline, font.underline != 0);
    m_item.fontStyle.Assign(SWFontStyle::StrikeOut, font.strikeOut != 0);
}

void DialogSWEditorText::Finish()
{
    using enum SWTextSource;
    const SWTextSource source = m_item.TextSource();
    m_item.channel = source == Channel ? m_channel : source == Dynamic ? m_dynamicChannel : 0;
    if (source == Register || source == Dynamic) {
        const QString& number = source == Register ? m_register : m_dynamicRegister;
        m_item.text = ParseFloatValue(number) == 0 ? QStringLiteral("1") : number;
    } else {
        m_item.text = source == Fixed ? m_fixedText : QString();
    }
}

DialogSWEditorLED::DialogSWEditorLED(const SWItemInfo& item, const ItemContext& context)
    : ListItemDialog("LED", item, context)
{
    Form position = AddPosition();
    AddSize(position);
    AddKeepAspect(position, "Width:Height = 1:1", 1);
    Form body = Body();
    body.Choice(IdShape, "Shape:", m_item.option, {"Circle", "Rectangle"});
    AddSource();

    m_mode = body.Radios({}, ByValue(), {{IdByAlarm, "Alarm LED:"}, {IdByValue, "Value LED:"}}, Qt::Horizontal);
    const auto byAlarm = [this] { return m_mode->Index() == 0; };
    AddLevel(body, AllLevelsOfLed).EnabledIf(byAlarm);
    m_colors = body.Radios({}, FlagField(SWFlag::LedUserColor),
                           {{IdChannelColor, "Use channel color"}, {IdColor, "User color:"}}, Qt::Horizontal);
    AddColor(body.Beside(m_colors), IdUserColor, {}, m_item.color, true);
    m_colors.EnabledIf(byAlarm);
    AddValueList(body).EnabledIf([byAlarm] { return !byAlarm(); });
}

void DialogSWEditorLED::AddSource()
{
    m_kind = Body().Choice(IdType, "Type:", m_item.mode, {"Channel", "Digital output", "Collective alarm"});
    m_kind.OnChange([this] { FollowKind(); });
    const auto isCollective = [this] { return Kind() == SWLedKind::CollectiveAlarm; };
    m_source = Body().Add(IdChannel, new XComboBox, "Channel:").VisibleIf([isCollective] { return !isCollective(); });
    SetControlId(*m_source.State().label, IdText);
    Body()
        .Button(IdChannelList, "Channel list...", [this] { SelectChannels(m_context.project, m_item.channels, 1); })
        .VisibleIf(isCollective);
}

void DialogSWEditorLED::FollowKind()
{
    const bool ofOutput = Kind() == SWLedKind::DigitalOutput;
    const bool collective = Kind() == SWLedKind::CollectiveAlarm;
    static_cast<QLabel*>(m_source.State().label)->setText(Format("%s:", ofOutput ? text::Output : text::Channel));
    m_source->clear();
    m_source->addItems(ofOutput ? WithChosen(AllDigitalOutputNames(), {m_item.text})
                                : ChannelChoiceLines(m_context.project));
    m_source->setCurrentIndex(std::max(ofOutput ? m_source->findText(m_item.text) : m_item.channel - 1, 0));

    if (ofOutput || collective)
        m_mode->SetIndex(ofOutput ? 1 : 0);
    if (collective)
        m_colors->SetIndex(1);
    m_mode->Button(0)->setEnabled(!ofOutput);
    m_mode->Button(1)->setEnabled(!collective);
    m_colors->Button(0)->setEnabled(!collective);
    UpdateRules();
}

void DialogSWEditorLED::Finish()
{
    m_item.channel = Kind() == SWLedKind::Channel ? std::max(m_source->currentIndex(), 0) + 1 : 1;
    if (Kind() == SWLedKind::DigitalOutput)
        m_item.text = m_source->currentText();
    else if (Kind() == SWLedKind::Channel)
        m_item.text.clear();
    if (m_item.style.Has(SWStyle::KeepAspect))
        m_item.height = m_item.width;
}

DialogSWEditorMultiBitmap::DialogSWEditorMultiBitmap(const SWItemInfo& item, const ItemContext& context)
    : ListItemDialog("Multi bitmap", item, context)
{
    if (!item.style.Has(SWStyle::ByValue)) {
        m_standardFile = item.strings.value(0);
        m_alarmFile = item.strings.value(1);
        m_item.thresholds.clear();
        m_item.strings.clear();
    }
    AddPosition();
    Form body = Body();
    AddChannel(body, IdChannel, "Channel:", m_item.channel);
    const auto mode =
        body.Radios({}, ByValue(), {{IdByAlarm, "Alarm Bitmaps:"}, {IdByValue, "Value Bitmaps:"}}, Qt::Horizontal);
    AddLevel(body, AllLevelsOfPicture).EnabledIf(mode->Button(0));
    AddPictureFile(body, IdStandardFile, IdBrowseStandard, "Standard bitmap:", m_standardFile)
        .EnabledIf(mode->Button(0));
    AddPictureFile(body, IdAlarmFile, IdBrowseAlarm, "Alarm bitmap:", m_alarmFile).EnabledIf(mode->Button(0));
    AddValueList(body).EnabledIf(mode->Button(1));
    body.Check(IdNotEmbedded, "Do not embed images into project (Faster, but files must still exists even for clients)",
               Flag(SWFlag::NotEmbedded));
}

void DialogSWEditorMultiBitmap::Finish()
{
    if (m_item.style.Has(SWStyle::ByValue))
        return;
    m_item.thresholds = {NoAlarmValue, InAlarmValue};
    m_item.strings = {m_standardFile, m_alarmFile};
}

DialogSWEditorButton::DialogSWEditorButton(const SWItemInfo& item, const ItemContext& context)
    : ListItemDialog("Button", item, context), m_file(item.strings.value(0))
{
    Form body = Body();
    body.Edit(IdText, "Text:", m_item.text);
    const Bound<int> look{[this] { return static_cast<int>(m_item.style.Raw()); },
                          [this](int index) { m_item.style = Flags<SWStyle>::FromRaw(index); }};
    const auto looks =
        body.Radios({}, look, {{IdStandard, "Standard"}, {IdTransparent, "Transparent"}, {IdColored, "User color:"}},
                    Qt::Horizontal);
    AddColor(body.Beside(looks), IdUserColor, {}, m_item.color, true);
    AddSize(AddPosition());
    AddPictureFile(body, IdFile, IdBrowse, "File:", m_file);
    AddActionList(new SWBListCtrl(m_item, m_context));
}

void DialogSWEditorButton::Finish()
{
    m_item.strings = m_file.isEmpty() ? QStringList() : QStringList{m_file};
}

DialogSWEditorSlider::DialogSWEditorSlider(const SWItemInfo& item, const ItemContext& context)
    : ListItemDialog("Slider", item, context)
{
    AddSize(AddPosition());
    Form body = Body();
    constexpr int Vertical = SWItemInfo::VerticalSlider;
    const Bound<int> direction{
        [this] { return m_item.mode & Vertical ? 0 : 1; },
        [this](int index) { m_item.mode = (m_item.mode & ~Vertical) | (index == 0 ? Vertical : 0); }};
    body.Radios({}, direction, {{IdVertical, "Vertical"}, {IdHorizontal, "Horizontal"}}, Qt::Horizontal);
    auto& values = m_item.values;
    const auto low = AddNumber(body, IdLow, "Low:", values[SWItemInfo::Low], ValueLength);
    AddNumber(body.Beside(low), IdHigh, "High:", values[SWItemInfo::High], ValueLength);
    const auto ticks = AddNumber(body, IdTicks, "Ticks:", values[SWItemInfo::Ticks], ValueLength);
    AddNumber(body.Beside(ticks), IdPage, "Page:", values[SWItemInfo::PageSize], ValueLength);
    AddNumber(body, IdStartValue, "Start value:", values[SWItemInfo::StartValue], ValueLength);
    AddActionList(new SWSListCtrl(m_item));
}

void DialogSWEditorSlider::Finish()
{
    float& start = m_item.values[SWItemInfo::StartValue];
    start = std::min(std::max(start, m_item.values[SWItemInfo::Low]), m_item.values[SWItemInfo::High]);
}
