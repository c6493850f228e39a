#include "features/settings_sheet/ui/pages/pages.h"

#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/texts.h"

namespace {

/// In the order of RecordOptions.
constexpr std::array OptionIds = {4191, 4192, 3983, 4310, 3223, 4190, 2720, 3799};

class ConfigEresPage : public ConfigPage {
public:
    explicit ConfigEresPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("ERES", sheetOutcome, text::TopicEresSettings.id)
    {
        Form form = Body().Group("Electronic records and signatures:");
        for (int index = 0; const RecordOption& option : RecordOptions())
            form.Check(OptionIds.at(index++), option.label, FlagBit(config.auditTrailFlags, option.flag));
        Body().Stretch();
    }

private:
    void OnCommit() override
    {
        for (const RecordOption& option : RecordOptions()) {
            AuditSwitch(QString("(ERES) ") + option.auditName + ": %s (%s)", config.auditTrailFlags.Has(option.flag),
                        before.auditTrailFlags.Has(option.flag));
        }
        if (HasAudited())
            SetChangedMark();
    }
};

} // namespace

void AddEresPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigEresPage>(sheet.outcome);
}
