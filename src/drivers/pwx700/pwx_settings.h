#pragma once

#include "engine/devices/table/device_interface_data.h"

#include <mutex>

class LocalLinesReader;
class LocalLinesWriter;

/// What a logger wants with every request. The dialogs change it while other threads talk to the logger.
class PWXLogin {
public:
    struct Texts {
        QString userName = "admin";
        QString password;

        bool operator==(const Texts&) const = default;
    };

    PWXLogin() = default;
    PWXLogin(const PWXLogin& other) : m_texts(other.Get()) {}
    PWXLogin& operator=(const PWXLogin& other)
    {
        Set(other.Get());
        return *this;
    }

    Texts Get() const
    {
        const std::scoped_lock lock(m_mutex);
        return m_texts;
    }
    void Set(Texts texts)
    {
        const std::scoped_lock lock(m_mutex);
        m_texts = std::move(texts);
    }

private:
    mutable std::mutex m_mutex;
    Texts m_texts;
};

struct PWXChannelInfo {
    QString identifier; ///< By which the logger knows it.
    QString name;       ///< The logger's.
    QString otherName;  ///< Shown in place of it unless empty.
    QString programName;
    QString description;
    QString unit;
    int decimals = 1;
    int code = 0;
    bool isTrigger = false; ///< A new value starts the device's script.

    const QString& ShownName() const { return otherName.isEmpty() ? name : otherName; }
};

/// One of the measuring devices of a logger.
struct PWXDeviceInfo {
    QString identifier;
    QString name;
    // Kept for the logger.
    int firstWord = 0;
    int secondWord = 0;
    double real = 0;
    std::vector<PWXChannelInfo> channels;
};

enum class PWXDifference {
    None = 0,
    Layout = 1, ///< Other devices or channels, or names.
    Attributes = 2
};

struct PWXConfig : DriverData {
    int spareWord = 0;
    QString serial; ///< Only as read from the logger.
    PWXLogin login;
    QString triggerScript;
    std::vector<PWXDeviceInfo> devices;

    /// In the order of the scan record.
    std::vector<PWXChannelInfo> Channels() const;
    /// As projects know them: none twice, though the user gives them.
    QStringList ChannelNames() const;
    int ChannelCount() const;
    const PWXChannelInfo* Find(const QString& identifier) const;

    /// Takes over what the logger tells, and keeps the names and triggers that the user gave to its channels. New
    /// channels get the next free numbers as their names.
    void TakeLayout(const PWXConfig& fresh);
    /// Only the login.
    void TakeWhileMeasured(const PWXConfig& other) { login = other.login; }

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};

/// The first difference. With `layoutOnly` names and attributes may differ.
PWXDifference PWXCompareConfig(const PWXConfig& first, const PWXConfig& second, bool layoutOnly);
