#include "drivers/w750/ui/w750_list_ctrl.h"

#include "common/format.h"
#include "common/texts.h"
#include "drivers/w750/ui/texts.h"
#include "drivers/w750/w750_layout.h"
#include "toolkit/dialogs/x_dialog.h"
#include "toolkit/lists/dialogs/list_view_selection.h"

#include <QScrollBar>

#include <bit>

namespace {

constexpr int VisibleChoices = 12;
constexpr int RowHeight = 18;
constexpr int IdFirstOption = 3183;
constexpr int IdSecondOption = 3185;
constexpr int IdResetCounter = 3975;

const QStringList FrequencyRanges{"0.1Hz-8KHz", "0.25Hz-32KHz", "1Hz-100.0KHz", "1Hz-100KHz"};
const QStringList TemperatureRanges{"1-4: -200°c - +850°C", "1:   -50°C - +150°C", "1-2: -50°C - +150°C",
                                    "1-3: -50°C - +150°C", "1-4: -50°C - +150°C"};
const QStringList OutputRanges{"0-20mA", "4-20mA", "6-18V"};

/// Empty for a module that has none.
QStringList VariantsOf(const W750ModuleInfo& module)
{
    if (module.identifier == W750Module::FrequencyCounter)
        return UiTexts{text::W750StandardCounter, text::W750Counter001, text::W750Counter003, text::W750Counter005};
    if (!module.IsPowerMeter())
        return {};
    QStringList variants = UiTexts{text::W750Current1A, text::W750Current5A};
    if (module.identifier == W750Module::PowerMeter495)
        variants += "RC";
    return variants;
}

/// Nothing for a module without options.
std::optional<QString> OptionText(const W750ModuleInfo& module, int controllerCode)
{
    const auto [first, second] = module.option;
    switch (module.identifier) {
    case W750Module::FrequencyCounter:
        return module.variant == W750CounterVariant::FrequencyMeter ? std::optional(FrequencyRanges.value(first))
                                                                    : std::nullopt;
    case W750Module::FineRangeThermometer:
        return W750IsPfc(controllerCode) ? std::nullopt
                                         : std::optional(TemperatureRanges.value(first, TemperatureRanges.front()));
    case W750Module::RangedAnalogOutput:
        return Format("%s/%s", OutputRanges.value(first), OutputRanges.value(second));
    case W750Module::DoubleCounter:
        return first == 1 ? "Reset" : "";
    default:
        return std::nullopt;
    }
}

} // namespace

W750ModuleTypes::W750ModuleTypes()
{
    std::vector<WagoClampInfo> types(W750ModuleCatalogue().begin(), W750ModuleCatalogue().end());
    std::ranges::stable_sort(types, {}, &WagoClampInfo::moduleNumber);
    for (const WagoClampInfo& type : types) {
        const bool isNamed = type.kind != W750_KIND_PASSIVE;
        Add(type.moduleNumber, Format("%d %s", type.moduleNumber, isNamed ? W750KindText(type.kind) : QString()));
    }
    const auto addDigital = [this](W750ChannelKind kind) {
        const int first = static_cast<int>(m_identifiers.size());
        for (const int bits : {1, 2, 4, 8, 16, 32})
            Add(MakeW750DigitalIdentifier(bits, kind == W750_KIND_DIGITAL_OUTPUT),
                Format("%s (n=%d)", W750KindText(kind), bits));
        return first;
    };
    m_firstDigitalInput = addDigital(W750_KIND_DIGITAL_INPUT);
    m_firstDigitalOutput = addDigital(W750_KIND_DIGITAL_OUTPUT);
}

void W750ModuleTypes::Add(int identifier, const QString& name)
{
    m_identifiers.push_back(identifier);
    m_names += name;
}

int W750ModuleTypes::ChoiceOf(int identifier) const
{
    if (!IsW750DigitalIdentifier(identifier)) {
        const auto found = std::ranges::find(m_identifiers, identifier);
        return found == m_identifiers.end() ? 0 : static_cast<int>(found - m_identifiers.begin());
    }
    const WagoClampInfo type = DescribeW750Module(identifier);
    const int bits = type.kind == W750_KIND_DIGITAL_IN_OUT ? type.channelCount / 2 : type.channelCount;
    const int size = std::max(static_cast<int>(std::bit_width(static_cast<unsigned>(bits))) - 1, 0);
    const int first = type.kind == W750_KIND_DIGITAL_OUTPUT ? m_firstDigitalOutput : m_firstDigitalInput;
    return std::min<int>(first + size, static_cast<int>(m_identifiers.size()) - 1);
}

W750ListCtrl::W750ListCtrl(W750DeviceInfo& settings, bool readOnly) : m_settings(settings), m_readOnly(readOnly)
{
    keyboardNavigation = true;
    SetRowHeight(RowHeight);
    AddColumn("#", 50, Qt::AlignHCenter);
    AddColumn(LoadResourceText(text::GridType), 170);
    AddColumn(LoadResourceText(text::W750Variant), 60);
    AddColumn(LoadResourceText(text::Options), 140);
    AddColumn("Channels", 65);
    AddColumn(LoadResourceText(text::W750ChannelNamesColumn), 290);
    Fill();
}

void W750ListCtrl::Fill()
{
    DeleteAllRowsAndData();
    for (std::size_t module = 0; module < m_settings.modules.size(); ++module) {
        const int row = AddNumberedRow();
        EnableCellCheck(row, MarkColumn, !m_readOnly);
        ShowRow(row);
    }
    if (onChange)
        onChange();
}

void W750ListCtrl::ShowRow(int row)
{
    const W750ModuleInfo& module = m_settings.modules[row];
    SetCellCombo(row, Type, true, m_types.Names(), VisibleChoices, m_types.ChoiceOf(module.identifier));
    EnableCellDropDown(row, Type, !m_readOnly);
    const QStringList variants = VariantsOf(module);
    SetCellCombo(row, Variant, !variants.isEmpty(), variants, VisibleChoices, module.variant);
    EnableCellDropDown(row, Variant, !m_readOnly);
    if (variants.isEmpty())
        SetCellText(row, Variant, {});
    const std::optional<QString> option = OptionText(module, m_settings.controllerCode);
    SetCellButton(row, Options, option ? ButtonZone::RightEnd : ButtonZone::None);
    SetCellText(row, Options, option.value_or(QString()));
    const int half = module.channelCount / 2;
    SetCellText(row, Channels,
                module.kind == W750_KIND_DIGITAL_IN_OUT ? Format("%d/%d", half, half)
                                                        : QString::number(module.channelCount));
    SetCellText(row, ChannelNames, module.channelNames.join("; "));
}

void W750ListCtrl::Refresh()
{
    BuildModuleLayout(m_settings);
    for (int row = 0; row < GetItemCount(); ++row)
        ShowRow(row);
    if (onChange)
        onChange();
}

void W750ListCtrl::Insert(int position, int count)
{
    std::vector<W750ModuleInfo>& modules = m_settings.modules;
    const bool isInside = position >= 0 && position < std::ssize(modules);
    modules.insert(isInside ? modules.begin() + position : modules.end(), count, W750ModuleInfo());
    BuildModuleLayout(m_settings);
    Fill();
}

void W750ListCtrl::DeleteMarked()
{
    EraseMarked(m_settings.modules);
    BuildModuleLayout(m_settings);
    Fill();
}

void W750ListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    W750ModuleInfo& module = m_settings.modules[row];
    if (column == Variant) {
        module.variant = index;
    } else if (const int identifier = m_types.IdentifierAt(index); identifier != module.identifier) {
        // The settings of another type of module would mean something else.
        module = {.identifier = identifier, .channelNames = module.channelNames};
    }
    Refresh();
}

bool W750ListCtrl::OnCellButton(int row, int column, QString& /*text*/)
{
    if (column == Options && EditOptions(m_settings.modules[row]))
        Refresh();
    return false;
}

bool W750ListCtrl::EditOptions(W750ModuleInfo& module) const
{
    auto& [first, second] = module.option;
    const auto askRanges = [this](const char* title, const auto& addFields) {
        XDialog dialog(title);
        addFields(dialog.Body().EnabledIf([this] { return !m_readOnly; }));
        return dialog.DoModal() == IdOk;
    };
    switch (module.identifier) {
    case W750Module::FrequencyCounter:
        return module.variant == W750CounterVariant::FrequencyMeter &&
               askRanges("Options for frequency module", [&first](Form form) {
                   form.Choice(IdFirstOption, "Frequency mode:", first, FrequencyRanges);
               });
    case W750Module::FineRangeThermometer: {
        const int chosen = SelectIconItem(TemperatureRanges, {}, first);
        if (chosen >= 0)
            first = chosen;
        return chosen >= 0;
    }
    case W750Module::RangedAnalogOutput:
        return askRanges("Options for module 563", [&first = first, &second = second](Form form) {
            form.Choice(IdFirstOption, "Output mode channel 1:", first, OutputRanges);
            form.Choice(IdSecondOption, "Output mode channel 2:", second, OutputRanges);
        });
    case W750Module::DoubleCounter:
        return askRanges("Options for counter module", [&first](Form form) {
            form.Check(IdResetCounter, "Reset counter with initialization of driver (Start of measurement)", first);
        });
    default:
        return false;
    }
}

bool W750ListCtrl::OnColumnClick(int column)
{
    if (column == MarkColumn && !m_readOnly)
        AskForMarks();
    return false;
}
