#pragma once

// One editing of a project's configuration, from the lock to the closing. It needs no window. GUI thread.

#include "engine/devices/table/device_table.h"
#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/project.h"
#include "features/project_editor/document_changes.h"

#include <QHash>

#include <memory>
#include <span>
#include <vector>

class PageLayout;

/// The entries above the grid. They reach the project when it is saved.
struct ScanChoices {
    QString sampleRate;
    IntervalUnit unit = IntervalUnit::Seconds;
    SaveMode saveMode = SaveMode::FixedBlocks;
    DeviceId trigger;
};

enum class CloseMode {
    Saved = 0,
    Cancelled = 1,
    SentToServer = 2, ///< a new project that lives on its server from now on
};

/// What named the channels that were cut, for when they are pasted elsewhere.
struct CutState {
    std::shared_ptr<CProject> before;
    ConfigurationState after; ///< the same channels in the same places, but none names one that was cut
};

struct ConfigSession : std::enable_shared_from_this<ConfigSession> {
    std::shared_ptr<CProject> document;
    std::shared_ptr<const PageLayout> printLayout; ///< the one that the user chose last
    std::shared_ptr<CProject> editProject;         ///< the document while that is new, else a working copy
    bool editingCopy = false;
    ConfigurationState followed; ///< the document's when the working copy last had the same

    bool mayEditBase = true;
    bool mayEditView = true;
    bool assignmentUnlocked = true;    ///< nothing is recorded yet, so devices and inputs may change
    bool assignmentLocked = false;     ///< the project is running, so they may not change at all
    bool enableChannelButtons = false; ///< the user's override of `assignmentUnlocked`
    bool manualChannelNames = false;

    /// The devices of the project's server; none where the program's own table applies.
    std::optional<std::vector<DeviceInterfaceData>> remoteDevices;
    std::vector<DeviceId> deviceChoices;
    std::vector<DeviceId> triggerChoices;
    std::vector<CVImageExportInfo> imageExports;

    ScanChoices scan;
    std::vector<std::uint8_t> channelMarks; ///< by position; may be shorter than the channel list
    std::optional<CutState> cut;
    bool mathModified = false;
    bool channelListChanged = false;
    CloseMode closeMode = CloseMode::Cancelled;
    bool closed = false;

    ChannelList& Channels() const { return editProject->channels; }
    SettingsAccess Access() const { return {*editProject, *document, mayEditBase}; }
    /// A dialog may outlive the window that opened it.
    void SetModified() { document->edit.configModified = !closed; }

    std::span<const DeviceInterfaceData> Devices() const;
    /// Null for a device that is not described, as the math devices are not.
    const DeviceInterfaceData* Describe(DeviceId device) const;
    /// The place among the device's inputs, or -1. Quick also for thousands of them.
    int FindInput(const DeviceInterfaceData& device, const QString& name) const;

    bool IsMarked(const Channel& channel) const;
    bool HasMarks() const;
    void SetMark(int position, bool marked);
    std::vector<Channel*> MarkedChannels() const;
    /// What is printed and exported.
    std::vector<Channel*> MarkedOrAllChannels() const;

private:
    struct InputPlaces {
        QStringList names; ///< shared with the device until that gets others
        QHash<QString, int> places;
    };
    mutable QHash<int, InputPlaces> m_inputPlaces; ///< by place of the device
};

QString GetDeviceName(DeviceId device);

/// Whether a window here or a remote client edits the configuration. Each renews its lock every minute, so an old one
/// is that of a client that was lost.
bool IsConfigLocked(const CProject& document);
/// Keeps a second editor out, here or on the project's server. A refusal is told to the user.
bool TakeConfigLock(CProject& document);
void ReleaseConfigLock(CProject& document);

/// Decides the rights and makes the working copy, and takes over the lock that the caller has taken. Null when the
/// project's server does not answer.
std::shared_ptr<ConfigSession> OpenConfigSession(CProject& document);
/// Decides them again for whoever is logged in now. A new project is anybody's.
void UpdateEditRights(ConfigSession& session);
/// Once a minute.
void KeepConfigLockAlive(ConfigSession& session);
/// Whether the session may end. With `ask`, unsaved changes are put to the user.
bool QueryCloseConfigSession(ConfigSession& session, bool ask);
/// Releases the lock and drops the working copy, or closes a new project that was not saved. Acts only once.
void CloseConfigSession(ConfigSession& session);

/// The device list that a server sends; empty for any other text.
std::vector<DeviceInterfaceData> ParseDeviceDescriptions(QByteArrayView reply);
/// As the sample rate is first shown.
QString FormatSampleRate(double value);
/// Shows another rate than `former`, unless the user has entered one. What is shown will be saved.
void ShowSampleRate(ConfigSession& session, const ScanInterval& former, const ScanInterval& now);
/// Gives `imageExports` one record for each thermal camera that the channels use.
void UpdateImageExports(ConfigSession& session);
/// Gives a channel the same mark, and with it all above it up to the nearest that has that mark already.
void ExtendMarksUpwards(ConfigSession& session, int position, bool marked);
