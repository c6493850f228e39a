#pragma once

#include "drivers/mx_mw/setup/mx_equipment.h"
#include "toolkit/forms/form.h"

/// The modules and sample rates of a unit, in its settings dialog. Every choice goes to the equipment at once. GUI
/// thread.
class MXModulePanel {
public:
    enum : int {
        IdFirstRate = 4155,
        IdSecondRate = 4156,
        IdSlotRates = 4192, ///< Two for each slot.
    };
    static constexpr std::array IdModules{2744, 2742, 2740, 2738, 2736, 2725};

    struct Rules {
        int leastSecondRate = 0;             ///< The slowest.
        std::vector<MXModuleKind> fastKinds; ///< Those that can have the second rate.
    };

    /// The equipment belongs to the dialog.
    MXModulePanel(Form form, MXEquipment& equipment, Rules rules, bool readOnly);

    /// After the equipment was replaced.
    void Refresh();

private:
    void AddSlot(Form form, int slot, bool readOnly);
    void AskModule(int slot);
    void FillFirstRates();
    void ShowSlots();

    MXEquipment& m_equipment;
    const Rules m_rules;
    Field<XComboBox> m_firstRate;
    Field<XComboBox> m_secondRate;
    std::array<XButton*, MXSlotCount> m_modules{};
    std::array<RadioGroup*, MXSlotCount> m_rates{};
};
