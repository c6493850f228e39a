#include "drivers/mx_mw/ui/mx_module_panel.h"

#include "common/format.h"
#include "common/prompts.h"
#include "drivers/mx_mw/ui/texts.h"

#include <QSignalBlocker>

namespace {

constexpr int FirstRates = 10;
/// The slow module takes that long for its channels.
constexpr int FirstRatesOfVtd = 8;
constexpr QSize ModuleSize(118, 84);

QStringList RateNames(int first, int end)
{
    QStringList names;
    for (int rate = first; rate < end; ++rate)
        names += MXSampleRateName(rate);
    return names;
}

} // namespace

MXModulePanel::MXModulePanel(Form form, MXEquipment& equipment, Rules rules, bool readOnly)
    : m_equipment(equipment), m_rules(std::move(rules))
{
    Form slotRow = form.Row();
    // As they stand in the rack, seen from the front.
    for (int slot = MXSlotCount; slot-- > 0;)
        AddSlot(slotRow, slot, readOnly);
    Form rates = form.Row();
    m_firstRate = rates.Choice(IdFirstRate, "Samplerate 1:", {}, {}).SetEnabled(!readOnly);
    m_secondRate =
        rates.Choice(IdSecondRate, "Samplerate 2:", {}, RateNames(m_rules.leastSecondRate, MXSampleMilliseconds.size()))
            .SetEnabled(!readOnly);
    rates.Stretch();
    Refresh();
    QObject::connect(m_firstRate, &QComboBox::currentIndexChanged, m_firstRate, [this](int index) {
        m_equipment.firstRate = index;
        ShowSlots();
    });
    QObject::connect(m_secondRate, &QComboBox::currentIndexChanged, m_secondRate, [this](int index) {
        m_equipment.secondRate = index + m_rules.leastSecondRate;
        ShowSlots();
    });
}

void MXModulePanel::AddSlot(Form form, int slot, bool readOnly)
{
    Form group = form.Column();
    group.Label(Format("Module %d", slot + 1));
    m_modules[slot] = group.Button(IdModules[slot], {}, [this, slot] { AskModule(slot); }).SetEnabled(!readOnly);
    m_modules[slot]->setMinimumSize(ModuleSize);
    const int id = IdSlotRates + 2 * slot;
    m_rates[slot] = group.Radios({}, {}, {{id, "1:"}, {id + 1, "2:"}}).SetEnabled(!readOnly);
    // Or it would squeeze the module when it appears in the open dialog.
    QSizePolicy policy = m_rates[slot]->Button(1)->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    m_rates[slot]->Button(1)->setSizePolicy(policy);
    QObject::connect(m_rates[slot], &RadioGroup::IndexChanged, m_rates[slot],
                     [this, slot](int index) { m_equipment.modules[slot].usesSecondRate = index == 1; });
}

void MXModulePanel::AskModule(int slot)
{
    QStringList names;
    for (int kind = 0; kind < MXModuleKindCount; ++kind)
        names += LoadResourceText(MXModuleOf(static_cast<MXModuleKind>(kind)).label).replace('\n', ' ');
    MXModuleKind& kind = m_equipment.modules[slot].kind;
    const int chosen = RunSelectionWindow(names, text::SelectModuleType, static_cast<int>(kind));
    if (chosen < 0)
        return;
    kind = static_cast<MXModuleKind>(chosen);
    Refresh();
}

void MXModulePanel::Refresh()
{
    FillFirstRates();
    const QSignalBlocker blocker(m_secondRate);
    m_secondRate->setCurrentIndex(m_equipment.secondRate - m_rules.leastSecondRate);
    ShowSlots();
}

void MXModulePanel::FillFirstRates()
{
    const int count = m_equipment.HasModule(MXModuleKind::Vtd) ? FirstRatesOfVtd : FirstRates;
    m_equipment.firstRate = std::min(m_equipment.firstRate, count - 1);
    const QSignalBlocker blocker(m_firstRate);
    m_firstRate->clear();
    m_firstRate->addItems(RateNames(0, count));
    m_firstRate->setCurrentIndex(m_equipment.firstRate);
}

void MXModulePanel::ShowSlots()
{
    for (int slot = 0; slot < MXSlotCount; ++slot) {
        MXEquipment::Module& module = m_equipment.modules[slot];
        const bool canBeFast = std::ranges::count(m_rules.fastKinds, module.kind) > 0;
        module.usesSecondRate = module.usesSecondRate && canBeFast;
        m_modules[slot]->setText(LoadResourceText(MXModuleOf(module.kind).label));
        RadioGroup& rates = *m_rates[slot];
        rates.Button(0)->setText("1: " + MXSampleRateName(m_equipment.firstRate));
        rates.Button(1)->setText("2: " + MXSampleRateName(m_equipment.secondRate));
        rates.Button(1)->setVisible(canBeFast);
        const QSignalBlocker blocker(&rates);
        rates.SetIndex(module.usesSecondRate ? 1 : 0);
    }
}
