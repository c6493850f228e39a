#pragma once

#include "engine/hooks/script_host.h"

#include <QStringList>

#include <mutex>
#include <optional>

/// The text of a script file, plain or packed, with CR LF after every line. None when it cannot be read, which is shown
/// unless `quiet`, or when it is plain and the settings or the caller require a packed one. Any thread.
std::optional<QString> LoadScriptFile(const QString& path, bool quiet, bool requireProtected = false);

/// Whether this script of the project may run here. What the project of another computer names may be a file that the
/// other one has sent, so its views run only what lies in the scripts folder. A refusal is logged. Any thread.
bool MayRunScript(const CProject& project, const QString& file);

/// The part of the script host that loads the scripts of a project and queues them when their events occur. The
/// application derives the rest from it; everybody else calls `Connected<ScriptHost>()`.
class ProjectScripts : public ScriptHost {
public:
    /// A failure leaves the texts as they were, and its reason in `LastDeviceError`. While projects are started
    /// unattended, those that can be loaded are.
    bool LoadScripts(CProject& project, bool quiet) override;
    bool PrepareScripts(CProject& project, bool quiet, MissingScripts missing = MissingScripts::Refuse) override;
    bool CallScriptEvent(CProject& project, ScriptEvent event, const ScriptEventOptions& options = {}) override;

private:
    /// With `missing`, it gets the files that cannot be loaded, and the others are loaded.
    bool Load(CProject& project, bool quiet, QStringList* missing);
    bool LoadLate(CProject& project, ScriptEvent event);
    bool IsDue(CProject& project, ScriptEvent event);
    void ReloadWhenChanged(CProject& project, ScriptEvent event);
    bool Enqueue(CProject& project, ScriptEvent event, const ScriptEventOptions& options);
    QString LoadedText(const CProject& project, ScriptEvent event);

    std::mutex m_textLock; ///< the loaded texts are replaced while the measurement raises events
};
