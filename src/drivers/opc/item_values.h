#pragma once

#include <QString>

#include <mutex>
#include <optional>
#include <vector>

/// The last value of each item that a device reads, as scripts ask for it. It lies in the device's settings; a copy of
/// those begins without values, and an assignment leaves them. Any thread.
class OPCItemValues {
public:
    OPCItemValues() = default;
    OPCItemValues(const OPCItemValues&) {}
    OPCItemValues& operator=(const OPCItemValues&) { return *this; }

    /// Holds the lock while the values of a scan are put in.
    class Update {
    public:
        Update(OPCItemValues& values, std::size_t items) : m_lock(values.m_mutex), m_latest(values.m_latest)
        {
            m_latest.resize(items);
        }

        void Set(std::size_t item, float value) { m_latest[item] = {true, value, {}}; }
        void Set(std::size_t item, const QString& text) { m_latest[item] = {true, 0, text}; }

    private:
        friend class OPCItemValues;
        struct Latest {
            bool isKnown = false;
            float value = 0;
            QString text; ///< In place of the value.
        };

        std::scoped_lock<std::mutex> m_lock;
        std::vector<Latest>& m_latest;
    };

    /// Empty before the first value.
    QString TextOf(int item) const;

private:
    mutable std::mutex m_mutex;
    std::vector<Update::Latest> m_latest;
};

/// With which a text value begins; 0 when it begins with none. Nothing for "NaN", "Infinity" and what no float holds.
std::optional<float> NumberOfText(const QString& text);
/// Whether scripts get the text: also that of the lot "4E500", but "NaN" only says that there is no value.
bool IsItemText(const QString& text);

/// Hands the numbers of the channels that have changed, from 1 on, to the script of the device.
void StartTriggerScript(const QString& script, const std::vector<int>& channels);
