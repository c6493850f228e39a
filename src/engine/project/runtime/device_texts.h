#pragma once

// Texts for the recorders that deliver a project's channels. GUI thread.

#include <QString>

class CProject;
struct BatchInfo;
struct Channel;

/// The batch's identification, and its comments that are due. True when every device accepted, or none was asked.
bool SendBatchTexts(CProject& project, const BatchInfo& batch);

/// Starts or stops the recording that the instruments keep in their own memory.
void SwitchDeviceRecording(CProject& project, bool on);

enum class TextDelivery {
    Accepted,
    Refused, ///< by at least one device
    NoTaker, ///< none of the project's devices shows texts
};
/// All devices are asked in any case.
TextDelivery SendProjectText(CProject& project, const QString& text);

/// The first channel with exactly this input name on the device, whose name matches in any case. Null for none.
Channel* FindChannelByDeviceName(CProject& project, const QString& deviceName, const QString& inputName);
