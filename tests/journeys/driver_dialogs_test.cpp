// Every button of every driver's dialog is pressed once, and whatever it opens is left again.

#include "common/connector.h"
#include "drivers/kit/management/device_editing.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"
#include "support/peers.h"
#include "support/ui/impatient_user.h"
#include "support/ui/running_program.h"
#include "toolkit/controls/control_id.h"

#include <QAbstractButton>
#include <QDialog>
#include <QRegularExpression>

#include <gmock/gmock.h>

namespace {

constexpr int Shares = 6;

class DriverDialogs : public testing::TestWithParam<int> {
protected:
    static bool EndsTheDialog(const QAbstractButton& button)
    {
        return QStringList{"OK", "Cancel", "Close", "Apply"}.contains(QString(button.text()).remove(u'&'));
    }

    /// What is selected is removed, and nothing is. Help opens in another program.
    static bool ActsElsewhere(const QAbstractButton& button)
    {
        return button.text().contains(QRegularExpression("Remove|Delete|Help"));
    }

    /// By their order, since a button may have others made anew.
    static std::vector<QAbstractButton*> ButtonsOf(const QWidget& dialog)
    {
        std::vector<QAbstractButton*> buttons;
        for (auto* button : dialog.findChildren<QAbstractButton*>()) {
            if (!button->text().isEmpty() && !EndsTheDialog(*button))
                buttons.push_back(button);
        }
        return buttons;
    }

    void PressAll(const QPointer<QDialog>& dialog, const QString& device)
    {
        for (std::size_t place = 0; dialog && place < ButtonsOf(*dialog).size(); ++place) {
            const QPointer<QAbstractButton> button = ButtonsOf(*dialog)[place];
            if (!button->isVisible() || !button->isEnabled())
                continue;
            const QString text = button->text();
            const QString name = device + " > " + text;
            std::cout << qPrintable(name) << std::endl; // so that a crash or a hang names its button
            const bool mayDoNothing = (button->isChecked() && button->autoExclusive()) || ActsElsewhere(*button);
            const int responses = user.responses;
            const QImage picture = dialog->grab().toImage();
            button->click();
            QCoreApplication::processEvents();
            pressed += !mayDoNothing;
            EXPECT_TRUE(mayDoNothing || !dialog || !dialog->isVisible() || user.responses > responses ||
                        dialog->grab().toImage() != picture)
                << qPrintable(name) << " does nothing";
            if (button && button->text() != text) // what it has begun
                button->click();
        }
    }

    const RunningProgram program{"1"};
    ImpatientUser user;
    int pressed = 0;
};

TEST_P(DriverDialogs, HaveNoDeadButton)
{
    for (int code = 1 + GetParam(); code < DeviceTypeLimit; code += Shares) {
        const auto type = static_cast<DeviceType>(code);
        const QString name = GetDeviceTypeName(type);
        if (name.isEmpty() || GetDriverIndexOfType(type) <= BuiltInDriverIndex)
            continue;
        user.confirmsOnce = true;
        const int index = AddDevice(type);
        user.confirmsOnce = false;
        if (index == NoDevice)
            continue;
        DeviceInterfaceData& device = GetDevice(index);
        device.netAddress = TcpPeer::Address;
        device.retries = 1;
        SetDeviceTimeout(index, 0.05);
        user.onDialog = [&](QDialog& dialog) { PressAll(&dialog, name); };
        EditDeviceSettings(index);
        user.onDialog = {};
        RemoveDevices({index});
    }
    EXPECT_GT(pressed, 20);
}

INSTANTIATE_TEST_SUITE_P(, DriverDialogs, testing::Range(0, Shares));

} // namespace
