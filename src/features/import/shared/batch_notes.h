#pragma once

#include "common/prompts.h"
#include "common/time/time_value.h"

class CProject;

/// Enters what a recorder's file says of itself and its batch: as lines of the project's additional information, and as
/// the named values of its import information.
class BatchNotes {
public:
    explicit BatchNotes(CProject& project) : m_project(project) {}

    /// "Comment" and 0 give "Comment1".
    static QString Numbered(Text label, int index);

    QStringList& Lines() const;
    void AddLine(const PromptText& label, const QString& value) const;
    void AddValue(const QString& name, const QString& value) const;
    void AddBoth(const QString& label, const QString& value) const;

    /// The value is named in the built-in wording, so that layouts find it in any language.
    void AddValueInAnyLanguage(Text label, const QString& value) const;
    /// These four add nothing for an empty text.
    void AddFileHeader(const QString& header) const;
    void AddBatch(const QString& name, int lotNumber) const;
    void AddDescription(int index, const QString& title, const QString& description) const;
    /// `remark` follows the comment in its line.
    void AddComment(int index, const QString& comment, TimeValue time, const QString& user,
                    const QString& remark = {}) const;

    /// The lines alone, also for an empty name.
    void AddBatchLines(const QString& name, int lotNumber) const;

    void SetStartUser(const QString& user) const;
    void SetStopUser(const QString& user) const;

private:
    CProject& m_project;
};
