#pragma once

#include "engine/devices/mail/smtp_client.h"

#include <vector>

/// Puts together a mail with attachments, or with letters outside ASCII: a text part, then one part for each file.
class CMIMEMessage {
public:
    QString sender;
    QString recipients; ///< separated by ',' or ';'
    QString subject;
    QString body;
    MailFormat format = MailFormat::Plain;

    /// False, and nothing is added, when the file cannot be read.
    bool AddFilePart(const QString& path);
    PreparedMail Compose() const;

private:
    std::vector<QByteArray> m_fileParts;
};
