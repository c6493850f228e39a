#pragma once

#include "engine/hooks/image_export_info.h"

#include <QString>
#include <QStringList>

struct AAMCommandInfo;

struct AAMEmailInfo {
    QString sender = {};         ///< empty for the sender of the settings
    QStringList recipients = {}; ///< each may hold several addresses, separated by ',' or ';'
    QString subject = {};
    QString body = {};
    QStringList attachments = {};
    QString origin = {}; ///< who caused it, for the action log
    bool html = false;
};

/// One pulse of a digital output.
struct AAMOutputInfo {
    QString name = {};
    float duration = 1; ///< seconds
};

/// The automatic action manager, whose threads do what is too slow for the measurement. Every call only queues.
/// Unconnected, nothing is sent or switched. Any thread.
class AutomaticActions {
public:
    virtual ~AutomaticActions() = default;

    /// Asked before a project with e-mail actions starts.
    virtual bool IsEmailReady() { return false; }
    virtual void AddEmail(const AAMEmailInfo&) {}

    /// An unknown output is ignored; with `unlessQueued` so is one that is being pulsed.
    virtual void AddOutput(const AAMOutputInfo&, bool /*unlessQueued*/) {}

    /// A remote client's request for a device; the result goes back to that client.
    virtual void AddCommand(const AAMCommandInfo&) {}

    /// Saves a camera's current image. The caller has replaced the placeholders of the paths.
    virtual void AddImageExport(int /*device*/, const AAMImageExportInfo&) {}

    /// A project has started or stopped.
    virtual void RereadSchedules() {}

    /// The threads that carry the actions out; for the start-up and the shutdown.
    virtual void Start() {}
    virtual void Stop() {}
};
