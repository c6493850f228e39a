#pragma once

// The small dialogs of the main window's commands. GUI thread only.

#include "common/time/time_value.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

class DialogManualSaving : public XDialog {
public:
    static constexpr int IdScans = 3624;

    explicit DialogManualSaving(int& scans);
};

/// Pings a host and tries one of its TCP ports. It opens with the values of the last time.
class DialogTestPort : public XDialog {
public:
    static constexpr int IdHost = 2752;
    static constexpr int IdPort = 3866;

    DialogTestPort();

protected:
    /// Tests, and stays open.
    bool OnValidate() override;
};

/// An entry for a project's event log.
class DialogLogEvent : public XDialog {
public:
    static constexpr int IdText = 3193;
    static constexpr int IdTime = 3496;
    static constexpr int IdChangeTime = 4303;

    explicit DialogLogEvent(const QString& caption);

    QString eventText;
    TimeValue time;

private:
    void ChangeTime();

    Field<XStatic> m_time;
};

/// "Reference measurement setup". The project changes on OK only.
class DialogZM : public XDialog {
public:
    static constexpr int IdSampleRate = 3693;
    static constexpr int IdAverageCount = 3915;
    static constexpr int IdAllChannels = 2672;
    static constexpr int IdSpecificChannels = 2673;
    static constexpr int IdDefineChannels = 3515;
    static constexpr int IdComment = 2720;

    explicit DialogZM(CProject& project);

protected:
    bool OnValidate() override;

private:
    enum Scope {
        AllChannels,
        SpecificChannels
    };

    void FollowChannels();

    CProject& m_project;
    EditedChannels m_edited;
    int m_sampleRate;
    int m_averageCount;
    int m_scope = AllChannels;
    QString m_comment;
    std::vector<int> m_channels;
};
