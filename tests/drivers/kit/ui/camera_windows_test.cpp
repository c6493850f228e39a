#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"
#include "features/thermal/ui/device_image_view.h"
#include "features/thermal/ui/thermal_feature.h"
#include "support/camera_library.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/dialog_picture.h"
#include "toolkit/frames/mdi_client.h"
#include "workbench/main/window_openers.h"

#include <gtest/gtest.h>

namespace {

struct Camera {
    const char* name;
    const char* library;
    const char* standIn;
    DeviceType type;
    int choice;
};

class CameraWindow : public testing::TestWithParam<Camera> {};

INSTANTIATE_TEST_SUITE_P(, CameraWindow,
                         testing::Values(Camera{"InfraTec", "irbgrab.so", "infratec", DeviceType::VARIOCAM, 0},
                                         Camera{"DiasArea", "diascam.so", "dias", DeviceType::PYROVIEW, 0},
                                         Camera{"DiasLine", "diascam.so", "dias", DeviceType::PYROLINE, 1},
                                         Camera{"PI", "irimager.so", "pi", DeviceType::PI, 0}),
                         [](const auto& info) { return info.param.name; });

} // namespace

TEST_P(CameraWindow, ShowsTheImagesOfALibrary)
{
    TestEngine engine;
    const CameraLibrary cameras(GetParam().library, GetParam().standIn);
    ScriptedPrompts user;
    user.answers = {REQ_YES};
    user.choices = {GetParam().choice};
    const int index = engine.devices.Add(GetParam().type);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_CONTINUE);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);

    CMDIClient area;
    area.resize(1000, 800);
    area.show();
    const std::shared_ptr<void> feature = RegisterThermalWindows();
    MDIFrame* const frame =
        TheWindowRegistry().Open({.kind = WindowKind::ThermalDevice, .parameters = ThermalRequest{index}});
    ASSERT_TRUE(frame) << user.shown.join('|').toStdString();
    auto& view = dynamic_cast<DeviceImageView&>(*frame->View());
    EXPECT_TRUE(Eventually([&] {
        FireTimers(view);
        return view.Record().frameBuffer->Number() > 2;
    }));
    ThermalFrame image;
    ASSERT_TRUE(view.Record().frameBuffer->CopyTo(image));
    EXPECT_NEAR(view.Record().PixelTemperature(image.pixels, 3, 0), 23, 1e-3);
    Grab(*frame, GetParam().name);
    if (GetParam().type != DeviceType::PI)
        return;
    for (const auto& [command, focus] : {std::pair(ThermoView::FocusNearer, 45), {ThermoView::FocusFarther, 50}}) {
        (*view.Commands().FindHandler(command))();
        EXPECT_TRUE(Eventually([&] { return cameras->focus == focus; }))
            << "command " << command << " leaves the focus at " << cameras->focus;
    }
}
