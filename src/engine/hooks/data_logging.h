#pragma once

#include <QString>

#include <optional>

class CProject;

// The threads that copy a running project's values and alarms to a database or a cloud service. A project asks for
// their work through its job flags; which connections exist is in the settings. Any thread.

class SqlLogging {
public:
    virtual ~SqlLogging() = default;

    /// Starts the logging thread unless it runs. False when SQL logging is not available.
    virtual bool StartSqlLoggingThread() { return false; }
    /// The project's measurement ends, so its connection no longer counts as running.
    virtual void StopLogging(const CProject&) {}

    /// The document is about to go. What it has not written yet still gets to the database. GUI thread.
    virtual void KeepLastRows(CProject&) {}

    /// Writes what is due first, unless that takes too long. GUI thread.
    virtual void StopSqlLoggingThread() {}

    /// Connects and disconnects again. The reason when that fails, else nothing.
    virtual std::optional<QString> TestConnection(const QString& /*connectionString*/)
    {
        return "SQL logging is not available.";
    }
};

class CloudUpload {
public:
    virtual ~CloudUpload() = default;

    /// Starts the upload thread unless it runs. False when uploading is not available.
    virtual bool StartCloudUploadThread() { return false; }

    virtual void StopCloudUploadThread() {}
};
