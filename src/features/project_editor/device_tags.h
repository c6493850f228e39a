#pragma once

// The texts that devices keep for their inputs, and their way into the channels. GUI thread.

#include "features/project_editor/config_session.h"

#include <functional>

enum class ChannelScope {
    All,
    Marked
};

/// Asks each device of those channels once.
void ReceiveDeviceTags(const ConfigSession& session, ChannelScope scope);
/// Writes the text of the channel's input into the project's target column, if the device has reported one.
void TakeDeviceTag(ConfigSession& session, Channel& channel);
void TakeDeviceTags(ConfigSession& session, ChannelScope scope);
/// `change` may give the channel another device or input. Takes that one's text, where the project wants it at once.
void TakeTagAfterChange(ConfigSession& session, Channel& channel, const std::function<void()>& change);
