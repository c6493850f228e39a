#include "features/import/shared/batch_notes.h"

#include "common/format.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/project/tokens/variables.h"
#include "engine/texts.h"
#include "features/import/texts.h"

namespace {

void SetTextVariable(CProject& project, const char* name, const QString& value)
{
    SetVariable(project, name, {VariableType::Text, value}, {VariableFlag::Stored, VariableFlag::TakenOver});
}

} // namespace

QString BatchNotes::Numbered(Text label, int index)
{
    return Format("%s%d", label, index + 1);
}

QStringList& BatchNotes::Lines() const
{
    return m_project.settings.description.additionalInfo;
}

void BatchNotes::AddLine(const PromptText& label, const QString& value) const
{
    Lines() += Format("%s:\t%s", label, value);
}

void BatchNotes::AddValue(const QString& name, const QString& value) const
{
    m_project.settings.importInfo.entries.push_back({name, value});
}

void BatchNotes::AddBoth(const QString& label, const QString& value) const
{
    AddLine(label, value);
    AddValue(label, value);
}

void BatchNotes::AddValueInAnyLanguage(Text label, const QString& value) const
{
    AddValue(QString::fromUtf8(label.wording), value);
}

void BatchNotes::AddFileHeader(const QString& header) const
{
    if (header.isEmpty())
        return;
    AddLine(text::FileHeaderLabel, header);
    AddValueInAnyLanguage(text::FileHeaderLabel, header);
}

void BatchNotes::AddBatch(const QString& name, int lotNumber) const
{
    if (name.isEmpty())
        return;
    AddBatchLines(name, lotNumber);
    m_project.settings.importInfo.batchName = name;
    m_project.settings.importInfo.lotNumber = QString::number(lotNumber);
}

void BatchNotes::AddDescription(int index, const QString& title, const QString& description) const
{
    if (title.isEmpty())
        return;
    AddBoth(Numbered(text::CommentTitleColumn, index), title);
    AddBoth(Numbered(text::GridPlainText, index), description);
}

void BatchNotes::AddComment(int index, const QString& comment, TimeValue time, const QString& user,
                            const QString& remark) const
{
    if (comment.isEmpty())
        return;
    AddLine(Numbered(text::Comment, index), comment + remark);
    AddValue(Numbered(text::Comment, index), comment);
    AddValue(Numbered(text::DateLabel, index), FormatDateTime(time));
    AddValue(Numbered(text::UserColumn, index), user);
}

void BatchNotes::AddBatchLines(const QString& name, int lotNumber) const
{
    AddLine(text::OnlineAlarmBatchColumn, name);
    AddLine(text::LotNumberLabel, QString::number(lotNumber));
}

void BatchNotes::SetStartUser(const QString& user) const
{
    SetTextVariable(m_project, "~STARTUSER", user);
}

void BatchNotes::SetStopUser(const QString& user) const
{
    SetTextVariable(m_project, "~STOPUSER", user);
}
