#include "drivers/standard_recorder/ui/std_channel_setup_dialog.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/standard_recorder/recorder_models.h"
#include "drivers/standard_recorder/texts.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/texts.h"
#include "engine/project/import/texts.h"
#include "toolkit/forms/form_table.h"
#include "workbench/texts.h"

#include <QScrollBar>
#include <QWheelEvent>

namespace {

constexpr int UnitLength = 6;
constexpr int NumberWidth = 8;

using Ids = std::array<int, StdChannelSetupDialog::RowCount>;

constexpr Ids Following(int first)
{
    Ids ids{};
    for (int& id : ids)
        id = first++;
    return ids;
}

constexpr std::array<Ids, StdChannelSetupDialog::ColumnCount> ControlIds{{
    {3046, 3048, 3050, 3052, 3054, 3056, 3058, 3059, 3060, 3061},
    Following(3062),
    Following(3134),
    {3072, 3074, 3076, 3077, 3078, 3079, 3080, 3081, 3082, 3083},
    Following(3084),
    {3183, 3185, 3187, 3189, 3191, 3192, 3194, 3196, 3198, 3200},
    Following(3104),
    Following(3114),
    {3146, 3148, 3151, 3154, 3155, 3157, 3159, 3161, 3163, 3165},
    Following(3124),
}};

/// Enough digits for every span and scale of the recorders.
QString TextOf(float value)
{
    constexpr int Digits = 7;
    return QString::number(value, 'g', Digits);
}

/// What the field showed is kept exactly. False, and no change, for a text that is no number.
bool TakeNumber(const XEdit& edit, float& value)
{
    if (edit.text() == TextOf(value))
        return true;
    bool isNumber = true;
    const double typed = ParseFloatValue(edit.text(), &isNumber);
    if (isNumber)
        value = static_cast<float>(typed);
    return isNumber;
}

void Fill(XComboBox& combo, const QStringList& entries, int selected)
{
    combo.clear();
    combo.addItems(entries);
    combo.setCurrentIndex(selected);
}

/// The row keeps its place when a control of it is hidden.
template <class Control>
Control* Place(Form cell, int id, Control* control)
{
    QSizePolicy policy = control->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    control->setSizePolicy(policy);
    cell.Add(id, control);
    return control;
}

XEdit* PlaceNumber(Form cell, int id)
{
    auto* const edit = new XEdit;
    edit->SetWidthInCharacters(NumberWidth);
    return Place(cell, id, edit);
}

bool IsScaled(const StdChannelSetup& channel)
{
    return channel.scaling != StdScaling::Off;
}

} // namespace

int StdChannelSetupDialog::IdOf(int row, Column column)
{
    return ControlIds.at(column).at(row);
}

StdChannelSetupDialog::StdChannelSetupDialog(StdSetup& setup, int deviceIndex, QString path, bool readOnly)
    : XDialog("Channel setup"), m_setup(setup), m_tables(StdInputTypesOf(setup.type)), m_deviceIndex(deviceIndex),
      m_path(std::move(path))
{
    AddRows(readOnly);
    if (readOnly) {
        OkButton()->hide();
    } else {
        OkButton()->setText("Save");
        AddButton(IdSaveAs, "Save as", [this] { OnSaveAs(); });
        AddButton(IdSend, "Send range settings", [this] { OnSend(); });
    }
    ShowAllRows();
}

int StdChannelSetupDialog::UsedRows() const
{
    return std::min<int>(RowCount, static_cast<int>(m_setup.channels.size()));
}

void StdChannelSetupDialog::AddRows(bool readOnly)
{
    Form area = Body().Row();
    FormTable table(*this, area.Column(),
                    {"Channel:", "Input type:", "Range:", "Span left:", "Span right:", "Mode:", "Scale left:",
                     "Scale right:", "DP:", "Unit:"});
    for (int row = 0; row < UsedRows(); ++row) {
        m_rows[row] = MakeRow(table, row);
        for (int column = InputType; column < ColumnCount; ++column)
            FindControl<QWidget>(*this, IdOf(row, static_cast<Column>(column)))->setEnabled(!readOnly);
    }

    m_scrollBar = new QScrollBar(Qt::Vertical);
    const int hidden = static_cast<int>(m_setup.channels.size()) - UsedRows();
    m_scrollBar->setRange(0, hidden);
    m_scrollBar->setPageStep(RowCount);
    area.Add(IdScrollBar, m_scrollBar).SetVisible(hidden > 0);
    connect(m_scrollBar, &QScrollBar::valueChanged, this, [this](int first) { ScrollTo(first); });
}

StdChannelSetupDialog::Row StdChannelSetupDialog::MakeRow(FormTable& table, int row)
{
    const auto cell = [&](Column column) { return table.Cell(row, column); };
    const auto combo = [&](Column column, void (StdChannelSetupDialog::*onSelect)(int)) {
        auto* const control = Place(cell(column), IdOf(row, column), new XComboBox);
        control->forwardWheel = true;
        control->setSizeAdjustPolicy(QComboBox::AdjustToContents);
        if (onSelect)
            connect(control, &QComboBox::activated, this, [this, row, onSelect] { (this->*onSelect)(row); });
        return control;
    };
    const auto number = [&](Column column) { return PlaceNumber(cell(column), IdOf(row, column)); };

    Row controls{};
    controls.label = Place(cell(ChannelLabel), IdOf(row, ChannelLabel), new XStatic);
    controls.inputType = combo(InputType, &StdChannelSetupDialog::OnTypeChanged);
    for (const StdInputTypeInfo& type : m_tables)
        controls.inputType->addItem(type.name);
    controls.range = combo(Range, &StdChannelSetupDialog::OnRangeChanged);
    constexpr int LongestRange = 11;
    controls.range->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    controls.range->setMinimumContentsLength(LongestRange);
    controls.spanLeft = number(SpanLeft);
    controls.spanRight = number(SpanRight);
    controls.mode = combo(Mode, &StdChannelSetupDialog::OnModeChanged);
    controls.scaleLeft = number(ScaleLeft);
    controls.scaleRight = number(ScaleRight);
    controls.decimals = combo(Decimals, nullptr);
    controls.decimals->addItems({"0", "0.0", "0.00", "0.000", "0.0000"});
    controls.unit = number(Unit);
    controls.unit->LimitText(UnitLength);
    return controls;
}

void StdChannelSetupDialog::ShowRow(int row)
{
    const Row& controls = m_rows[row];
    const int index = ChannelOf(row);
    const StdChannelSetup& channel = m_setup.channels[index];
    const bool isSkipped = channel.inputType == StdSkip;
    const bool isDelta = channel.inputType == StdDelta;
    const bool isDigital = channel.inputType == StdDigital;
    controls.label->setText(Format("%02d", index + 1));
    controls.inputType->setCurrentIndex(channel.inputType);

    QStringList ranges;
    for (int other = 1; isDelta && other <= index; ++other)
        ranges += QString::number(other);
    for (const StdRange& range : m_tables[channel.inputType].ranges)
        ranges += range.name;
    Fill(*controls.range, ranges, channel.range);
    controls.range->setVisible(!isSkipped);

    controls.spanLeft->setText(TextOf(channel.spanLow));
    controls.spanRight->setText(TextOf(channel.spanHigh));
    for (XEdit* edit : {controls.spanLeft, controls.spanRight})
        edit->setVisible(!isSkipped && !isDigital);

    QStringList modes{LoadResourceText(text::Off), LoadResourceText(text::ScalingMode)};
    if (IsUR1000Family(m_setup.type) && channel.inputType == StdVolt)
        modes += {LoadResourceText(text::SquareRootMode), LoadResourceText(text::LogarithmicMode)};
    Fill(*controls.mode, modes, static_cast<int>(channel.scaling));
    controls.mode->setVisible(!isSkipped && !isDigital && !isDelta);

    controls.scaleLeft->setText(TextOf(channel.scaleLow));
    controls.scaleRight->setText(TextOf(channel.scaleHigh));
    controls.decimals->setCurrentIndex(channel.scaleDecimals);
    controls.unit->setText(channel.unit);
    const bool showsScale = IsScaled(channel) && !isSkipped && !isDigital && !isDelta;
    for (QWidget* control :
         std::initializer_list<QWidget*>{controls.scaleLeft, controls.scaleRight, controls.decimals, controls.unit})
        control->setVisible(showsScale);
}

void StdChannelSetupDialog::ShowAllRows()
{
    for (int row = 0; row < UsedRows(); ++row)
        ShowRow(row);
}

/// True when a span or scale had to be corrected.
bool StdChannelSetupDialog::ReadRow(int row, Spans spans)
{
    const Row& controls = m_rows[row];
    const int index = ChannelOf(row);
    StdChannelSetup& channel = m_setup.channels[index];
    if (channel.inputType == StdSkip)
        return false;
    channel.range = controls.range->currentIndex();
    if (controls.mode->currentIndex() >= 0)
        channel.scaling = static_cast<StdScaling>(controls.mode->currentIndex());
    bool corrected = false;
    if (IsScaled(channel)) {
        corrected |= !TakeNumber(*controls.scaleLeft, channel.scaleLow);
        corrected |= !TakeNumber(*controls.scaleRight, channel.scaleHigh);
        channel.scaleDecimals = controls.decimals->currentIndex();
        channel.unit = controls.unit->text();
    }
    if (channel.inputType == StdDigital)
        return corrected;
    corrected |= !TakeNumber(*controls.spanLeft, channel.spanLow);
    corrected |= !TakeNumber(*controls.spanRight, channel.spanHigh);
    if (spans == Spans::AsTyped)
        return corrected;
    const StdRange* const range = FindStdRange(m_setup.channels, index, m_tables);
    if (!range || (channel.spanLow >= range->low && channel.spanHigh <= range->high))
        return corrected;
    channel.spanLow = std::max(channel.spanLow, range->low);
    channel.spanHigh = std::min(channel.spanHigh, range->high);
    return true;
}

void StdChannelSetupDialog::ReadRows(Spans spans)
{
    bool corrected = false;
    for (int row = 0; row < UsedRows(); ++row)
        corrected |= ReadRow(row, spans);
    if (!corrected)
        return;
    ServiceMessage(text::SpansCorrected);
    ShowAllRows();
}

/// Shows the row, and all others whose span depends on it.
void StdChannelSetupDialog::FollowSpan(int row)
{
    if (PropagateDeltaSpans(m_setup.channels, ChannelOf(row)))
        ShowAllRows();
    else
        ShowRow(row);
}

void StdChannelSetupDialog::OnTypeChanged(int row)
{
    const int index = ChannelOf(row);
    const int type = m_rows[row].inputType->currentIndex();
    std::vector<StdChannelSetup>& channels = m_setup.channels;
    if (type == channels[index].inputType)
        return;
    if (type == StdDelta && index == 0) {
        ShowRow(row);
        return ServiceMessage(text::FirstChannelHasNoDelta);
    }
    ReadRows(Spans::AsTyped);
    StdChannelSetup changed = channels[index];
    changed.scaling = StdScaling::Off;
    changed.range = 0;
    if (type == StdDelta) {
        const auto used = [](const StdChannelSetup& channel) { return channel.inputType != StdSkip; };
        const auto end = channels.begin() + index;
        const auto other = std::find_if(channels.begin(), end, used);
        if (other == end)
            return ShowRow(row);
        changed.range = static_cast<int>(other - channels.begin());
        changed.spanLow = other->spanLow;
        changed.spanHigh = other->spanHigh;
    } else if (type != StdSkip) {
        changed.spanLow = m_tables[type].ranges.front().low;
        changed.spanHigh = m_tables[type].ranges.front().high;
    }
    if (type != StdSkip) {
        changed.scaleLow = changed.spanLow;
        changed.scaleHigh = changed.spanHigh;
        changed.unknownLine.clear();
    }
    changed.inputType = type;
    channels[index] = changed;
    FollowSpan(row);
}

void StdChannelSetupDialog::OnRangeChanged(int row)
{
    ReadRows(Spans::AsTyped);
    StdChannelSetup& channel = m_setup.channels[ChannelOf(row)];
    if (const StdRange* const range = FindStdRange(m_setup.channels, ChannelOf(row), m_tables)) {
        if (channel.spanLow < range->low)
            channel.spanLow = channel.scaleLow = range->low;
        if (channel.spanHigh > range->high)
            channel.spanHigh = channel.scaleHigh = range->high;
    }
    FollowSpan(row);
}

void StdChannelSetupDialog::OnModeChanged(int row)
{
    ReadRows();
    ShowRow(row);
}

void StdChannelSetupDialog::ScrollTo(int first)
{
    if (first == m_first)
        return;
    ReadRows();
    m_first = first;
    ShowAllRows();
}

void StdChannelSetupDialog::wheelEvent(QWheelEvent* event)
{
    QCoreApplication::sendEvent(m_scrollBar, event);
}

void StdChannelSetupDialog::OnOK()
{
    ReadRows();
    bool isRight = true;
    for (std::size_t index = 0; index < m_setup.channels.size(); ++index) {
        const StdChannelSetup& channel = m_setup.channels[index];
        if (channel.inputType != StdDelta || !IsScaled(m_setup.channels[channel.range]))
            continue;
        ShowMessage(Format("%d: %s", index + 1, text::DeltaOfScaledChannel));
        isRight = false;
    }
    if (isRight)
        XDialog::OnOK();
}

void StdChannelSetupDialog::OnSaveAs()
{
    ReadRows();
    const QString path = GetDeviceFileFilter(m_deviceIndex, SetupPurpose::Save);
    if (path.isEmpty())
        return;
    if (WriteWholeFile(path, m_setup.Write()))
        m_path = path;
    else
        ShowMessage(Format("%s\n%s", text::OperationFailed, path));
}

void StdChannelSetupDialog::OnSend()
{
    ReadRows();
    const QString path = ReceivedSetupPath();
    if (!WriteWholeFile(path, WriteStdChannelSetup(m_setup.channels, m_setup.type)))
        return ServiceMessage(text::OperationFailed);
    if (SendSetupFileToDevice(path, m_deviceIndex, {.refresh = true}) == TransferResult::Failed)
        ServiceMessage(text::DeviceNotReady);
}

bool EditStdRecorderSetup(const DriverCall& call)
{
    DeviceCommandBlock& block = call.block;
    if (block.fileName.isEmpty()) {
        block.deviceType = call.device.type;
        block.fileName = call.device.lockedSetup.isEmpty() ? GetDeviceFileFilter(call.index, SetupPurpose::Edit)
                                                           : call.device.lockedSetup;
    }
    if (block.fileName.isEmpty() || !CheckDeviceSetupFile(block.fileName, block.deviceType))
        return false;
    const std::optional<QByteArray> file = ReadWholeFile(block.fileName);
    StdSetup setup;
    const std::optional<StdSetupFault> fault =
        file ? ReadStdSetup(*file, block.deviceType, setup) : StdSetupFault::UnknownInputType;
    if (fault || setup.channels.empty()) {
        ServiceMessage(fault == StdSetupFault::HasMathChannels ? text::SetupHasMathChannels : text::ImportError);
        return false;
    }
    const bool viewOnly = static_cast<DeviceDialogMode>(block.parameter) != DeviceDialogMode::Full;
    StdChannelSetupDialog dialog(setup, call.index, block.fileName, viewOnly);
    if (dialog.DoModal() != IdOk)
        return false;
    block.fileName = dialog.FilePath();
    const bool saved = WriteWholeFile(block.fileName, setup.Write());
    if (!saved)
        ShowMessage(Format("%s\n%s", text::OperationFailed, block.fileName));
    return saved;
}

void RegisterYRecorderDialogs()
{
    std::vector<DeviceType> types = YRecorderTypes();
    std::erase_if(types, [](DeviceType type) { return StdInputTypesOf(type).empty(); });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, types, EditStdRecorderSetup);
}
