#include "engine/acquisition/watchdog/watchdog_card.h"

#include "common/format.h"
#include "common/log/log.h"
#include "platform/library.h"

#include <algorithm>
#include <cstdint>

namespace {

class QuancomCard : public WatchdogCard {
public:
    ~QuancomCard() override
    {
        if (m_handle) {
            m_disable();
            m_close(m_handle);
        }
    }

    bool Start(const QString& library)
    {
        void* (*open)(std::uint32_t type, std::uint32_t number) = nullptr;
        void (*enable)() = nullptr;
        if (!m_library.Load(library) || !m_library.Resolve("QAPIExtOpenCard", open) ||
            !m_library.Resolve("QAPIWatchdogEnable", enable) || !m_library.Resolve("QAPIWatchdogDisable", m_disable) ||
            !m_library.Resolve("QAPIWatchdogRetrigger", m_retrigger) || !m_library.Resolve("QAPIExtCloseCard", m_close))
            return false;
        for (const std::uint32_t cardType : {16, 51, 16, 16, 18, 18, 50, 52, 46, 71, 72}) {
            if ((m_handle = open(cardType, 0))) {
                m_disable();
                enable();
                return true;
            }
        }
        return false;
    }

    void Retrigger() override { m_retrigger(); }

private:
    platform::Library m_library;
    void* m_handle = nullptr;
    void (*m_disable)() = nullptr;
    void (*m_retrigger)() = nullptr;
    void (*m_close)(void* handle) = nullptr;
};

class AddidataCard : public WatchdogCard {
public:
    ~AddidataCard() override
    {
        if (m_running) {
            std::uint8_t status[3] = {};
            Call(ReadStatus, m_handle, Watchdog, &status[0], &status[1], &status[2]);
            Call(Stop, m_handle, Watchdog);
            Call(Release, m_handle, Watchdog);
        }
        if (m_open)
            Call(CloseBoard, m_handle);
    }

    bool Start(const QString& library)
    {
        constexpr int TimeBase = 3;
        constexpr int ReloadValue = 0;
        constexpr int Option = 0;
        constexpr std::uint8_t UsableKind = 4;
        m_open = m_library.Load(library) && HasAllEntries() && Call(OpenBoard, 0, &m_handle) == 0;
        if (!m_open)
            return false;
        std::uint8_t count = 0;
        std::uint8_t kind = 0;
        Call(ReadInformation, m_handle, &count, &kind);
        if (count < 2 || kind != UsableKind)
            return false;
        Call(SetUp, m_handle, Watchdog, TimeBase, ReloadValue);
        Call(Arm, m_handle, Watchdog);
        Call(SetOption, m_handle, Watchdog, Option);
        Call(Run, m_handle, Watchdog, 1);
        return m_running = true;
    }

    void Retrigger() override { Call(Trigger, m_handle, Watchdog); }

private:
    enum Entry {
        OpenBoard = 10,
        CloseBoard = 11,
        ReadInformation = 300,
        SetUp = 302,
        Arm = 304,
        Trigger = 306,
        Stop = 308,
        ReadStatus = 310,
        Run = 318,
        Release = 319,
        SetOption = 321,
    };
    static constexpr int Watchdog = 0;

    void* Find(Entry entry) const { return m_library.FindEntry(FormatBytes("Ordinal%d", entry).constData()); }

    bool HasAllEntries() const
    {
        const auto entries = {OpenBoard,  CloseBoard, ReadInformation, SetUp,    Arm, Trigger, Stop,
                              ReadStatus, Run,        Release,         SetOption};
        return std::ranges::all_of(entries, [this](Entry entry) { return Find(entry) != nullptr; });
    }

    template <class... Arguments>
    int Call(Entry entry, Arguments... arguments) const
    {
        return reinterpret_cast<int (*)(Arguments...)>(Find(entry))(arguments...);
    }

    platform::Library m_library;
    void* m_handle = nullptr;
    bool m_open = false;
    bool m_running = false;
};

template <class Card>
std::unique_ptr<WatchdogCard> StartCard(const QString& library, const char* startedText)
{
    auto card = std::make_unique<Card>();
    if (!card->Start(library))
        return nullptr;
    WriteTrace(startedText);
    return card;
}

} // namespace

std::unique_ptr<WatchdogCard> StartQuancomCard(const QString& library)
{
    return StartCard<QuancomCard>(library, "Watchdog Quancom started");
}

std::unique_ptr<WatchdogCard> StartAddidataCard(const QString& library)
{
    return StartCard<AddidataCard>(library, "Watchdog Addidata started");
}
