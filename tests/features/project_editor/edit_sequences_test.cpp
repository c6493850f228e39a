// Seeded random sequences of edits of a project that measures, against a list of what each channel is to the user.

#include "engine/project/groups/channel_groups.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/project_editor/grid_cells.h"
#include "support/recording_plant.h"

#include <map>
#include <random>
#include <set>

namespace {

/// Knows other channels by their ids, which never change, while the project names them by their numbers.
struct Item {
    int id = 0;
    int input = 0;  ///< counted through both meters; 0 for a formula without one
    int source = 1; ///< the channel that the formula reads; 0 for a deleted one
    int offset = 0; ///< what the formula adds
    int limit = 1;  ///< the channel whose value is the alarm's limit; 0 for a deleted one
    bool grouped = false;
};

/// The channels in their order.
struct Items : std::vector<Item> {
    int NumberOf(int id) const
    {
        const auto found = std::ranges::find(*this, id, &Item::id);
        return found == end() ? 0 : static_cast<int>(found - begin()) + 1;
    }
    QString FormulaOf(const Item& item) const { return QString("X%1+%2").arg(NumberOf(item.source)).arg(item.offset); }
    QString LimitOf(const Item& item) const { return QString("M%1").arg(NumberOf(item.limit)); }

    void ForgetDeleted()
    {
        for (Item& item : *this) {
            item.source = NumberOf(item.source) == 0 ? 0 : item.source;
            item.limit = NumberOf(item.limit) == 0 ? 0 : item.limit;
        }
    }
};

struct Row {
    TimeValue time = 0;
    std::map<int, int> measured; ///< by id

    double ValueOf(const Item& item) const
    {
        const auto source = measured.find(item.source);
        return source == measured.end() ? -1 : source->second + item.offset;
    }
};

class EditSequences : public RecordingPlant, public testing::WithParamInterface<int> {
protected:
    EditSequences()
    {
        Identify(second);
        AddDeviceChannels(*project, second.Index());
        project->settings.format.saveMode = m_fixedBlocks ? SaveMode::FixedBlocks : SaveMode::ChangedValues;
        if (Pick(2) == 0)
            UseNumberedFiles(*project);
        for (Channel& channel : project->channels) {
            m_saved.push_back({.id = ++m_lastId, .input = channel.number});
            channel.settings.formula = "X1+0";
            channel.settings.options.Set(ChannelOption::MathOn);
            SetTestAlarm(channel, 0, ALARM_TYPE_H, "M1");
        }
        EXPECT_TRUE(SaveConfiguration(*project));
    }

    /// Not a distribution of the library: those differ from one to the next.
    int Pick(std::size_t count) { return static_cast<int>(m_random() % count); }

    /// Such a channel stays. In fixed blocks, no other input can join it.
    bool IsRecorded(const Item& item) const
    {
        return !m_rows.empty() && item.input != 0 && m_saved.NumberOf(item.id) != 0;
    }

    // Edits

    Channel& ChannelAt(int place) { return m_session->Channels()[place]; }

    void ChooseInput(int place)
    {
        const int input = Pick(4);
        m_edited[place].input = input + 1;
        ASSERT_TRUE(SetChannelDevice(*m_session, ChannelAt(place), (input < 2 ? meter : second).Record().Id()));
        SetCellText(*m_session, ChannelAt(place), ConfigColumn::Input, QString::number(input % 2 + 1));
    }

    /// A formula, a limit and perhaps the group. A blank in a formula means nothing.
    void ChooseRest(int place)
    {
        Item& item = m_edited[place];
        const Item* source = nullptr;
        do {
            source = &m_edited[Pick(m_edited.size())];
        } while (source->input == 0);
        item.source = source->id;
        item.offset = 5'000 * ++m_formulas;
        item.limit = m_edited[Pick(m_edited.size())].id;
        const QString formula = m_edited.FormulaOf(item);
        SetCellText(*m_session, ChannelAt(place), ConfigColumn::Formula,
                    Pick(2) == 0 ? formula : "X " + formula.mid(1));
        SetCellCheck(*m_session, ChannelAt(place), ConfigColumn::MathOn, true);
        SetTestAlarm(ChannelAt(place), 0, ALARM_TYPE_H, m_edited.LimitOf(item));
        if (Pick(2) == 0)
            item.grouped = SetGroupChannels(*m_session->editProject, {}, std::vector{place});
    }

    void Change() { ChooseRest(Pick(m_edited.size())); }

    void ExchangeDevice()
    {
        const int place = Pick(m_edited.size());
        if (m_edited[place].input != 0 && IsCellEnabled(*m_session, ChannelAt(place), ConfigColumn::Device))
            ChooseInput(place);
    }

    /// Never the first channel, so that there is always one to read.
    Items Mark()
    {
        Items marked;
        m_session->channelMarks.clear();
        const int most = m_edited.size() > 30 ? 25 : 3;
        for (int place = 0; place < std::ssize(m_edited); ++place) {
            const Item& item = m_edited[place];
            const bool isFixed = item.id == 1 || (m_fixedBlocks && IsRecorded(item));
            if (!isFixed && Pick(m_edited.size()) < most) {
                m_session->SetMark(place, true);
                marked.push_back(item);
            }
        }
        return marked;
    }

    void Remove(const Items& marked, void (*remove)(ConfigSession&))
    {
        remove(*m_session);
        std::erase_if(m_edited, [&](const Item& item) { return marked.NumberOf(item.id) != 0 && !IsRecorded(item); });
    }

    void Delete() { Remove(Mark(), DeleteChannels); }
    void Cut()
    {
        const Items before = m_edited;
        Remove(m_clipboard = Mark(), CutChannels);
        if (m_edited.size() < before.size()) {
            m_beforeCut = before;
            m_afterCut = m_edited;
        }
    }
    void Copy()
    {
        m_clipboard = Mark();
        ASSERT_TRUE(CopyChannels(*m_session));
    }

    /// Before any channel, or at the end.
    InsertPosition PickInsertion(int& place)
    {
        place = Pick(m_edited.size() + 1);
        m_session->channelMarks.clear();
        if (place == std::ssize(m_edited))
            return InsertPosition::Bottom;
        m_session->SetMark(place, true);
        return InsertPosition::BeforeMarked;
    }

    /// What was cut is the same channel again. What is still there gets a copy.
    void Paste()
    {
        int place = 0;
        const bool hasInput = std::ranges::any_of(m_clipboard, [](const Item& item) { return item.input != 0; });
        if (m_clipboard.empty() || (hasInput && m_fixedBlocks && !m_rows.empty()))
            return;
        ASSERT_TRUE(PasteChannels(*m_session, PickInsertion(place)));
        bool moved = false;
        for (Item pasted : m_clipboard) {
            const bool isBack = m_edited.NumberOf(pasted.id) == 0;
            moved |= isBack;
            pasted.id = isBack ? pasted.id : ++m_lastId;
            pasted.grouped = false;
            m_edited.insert(m_edited.begin() + place++, pasted);
        }
        if (moved)
            NameMovedAgain();
    }

    /// What was cut has the same place in formulas, limits and the group, unless these were changed since.
    void NameMovedAgain()
    {
        const Items before = std::exchange(m_beforeCut, {});
        const auto isMoved = [&](int id) { return before.NumberOf(id) != 0 && m_afterCut.NumberOf(id) == 0; };
        const auto groupOf = [&](const Items& items) {
            std::set<int> group;
            for (const Item& item : items) {
                if (item.grouped && m_edited.NumberOf(item.id) != 0)
                    group.insert(item.id);
            }
            return group;
        };
        const bool sameGroup = groupOf(m_edited) == groupOf(m_afterCut);
        for (Item& item : m_edited) {
            if (before.NumberOf(item.id) == 0)
                continue;
            const Item& former = before[before.NumberOf(item.id) - 1];
            if (item.source == 0 && item.offset == former.offset && isMoved(former.source))
                item.source = former.source;
            if (item.limit == 0 && isMoved(former.limit))
                item.limit = former.limit;
            if (sameGroup)
                item.grouped = former.grouped;
        }
    }

    /// For many, the program makes a new list.
    void Insert()
    {
        int place = 0;
        const int count = Pick(6) == 0 ? 25 : 1 + Pick(3);
        const NewChannels formulas{.count = count, .device = {MathDeviceType, 1}};
        ASSERT_TRUE(InsertChannels(*m_session, PickInsertion(place), formulas));
        for (int added = 0; added < count; ++added)
            m_edited.insert(m_edited.begin() + place, {.id = ++m_lastId});
        for (const int end = place + count; place < end; ++place) {
            if (Pick(2) == 0 && (m_rows.empty() || !m_fixedBlocks))
                ChooseInput(place);
            ChooseRest(place);
        }
    }

    /// The user chooses anew what was deleted.
    void Save()
    {
        for (int place = 0; place < std::ssize(m_edited); ++place) {
            if (m_edited[place].source == 0 || m_edited[place].limit == 0)
                ChooseRest(place);
        }
        ASSERT_EQ(CommitConfiguration(*m_session), CommitResult::Saved) << user.shown.join('\n').toStdString();
        m_saved = m_edited;
    }

    void Configure()
    {
        using Self = EditSequences;
        static const std::pair<const char*, void (Self::*)()> Edits[] = {
            {"insert", &Self::Insert}, {"delete", &Self::Delete},
            {"copy", &Self::Copy},     {"cut", &Self::Cut},
            {"paste", &Self::Paste},   {"paste", &Self::Paste},
            {"change", &Self::Change}, {"exchange", &Self::ExchangeDevice}};
        m_session = OpenConfigSession(*project);
        m_session->enableChannelButtons = true;
        m_edited = m_saved;
        m_beforeCut.clear();
        for (int edits = 1 + Pick(8); edits > 0 && !HasFailure(); --edits) {
            const auto& [name, edit] = Edits[Pick(std::size(Edits))];
            SCOPED_TRACE(m_played += std::string(" ") + name);
            (this->*edit)();
            m_edited.ForgetDeleted();
            Compare(*m_session->editProject, m_edited);
            if (project->IsMeasuring())
                Measure();
        }
        if (Pick(5) != 0 && !HasFailure())
            Save();
        CloseConfigSession(*m_session);
    }

    // Measuring

    /// Takes a scan, the first one if need be.
    void Measure()
    {
        const auto scan = static_cast<float>(++m_scan);
        meter.SetValues({1000 + scan, 2000 + scan});
        second.SetValues({3000 + scan, 4000 + scan});
        project->IsMeasuring() ? Scan(1) : Start();

        Row& row = m_rows.emplace_back(Row{project->run.scanTime, {}});
        for (const Item& item : m_saved) {
            if (item.input != 0)
                row.measured[item.id] = 1000 * item.input + m_scan;
        }
        for (const Channel& channel : project->channels) {
            const Item& item = m_saved[channel.number - 1];
            const double limit = row.ValueOf(m_saved[m_saved.NumberOf(item.limit) - 1]);
            ASSERT_EQ(Live(channel.number), row.ValueOf(item)) << "channel " << channel.number;
            ASSERT_EQ(channel.run.levels[0].active, row.ValueOf(item) >= limit) << "channel " << channel.number;
        }
    }

    /// Now and then it does not measure on.
    void Reopen()
    {
        Stop();
        engine.Pass();
        DropProjectDocument(*project);
        project = Open(TestPath("Plant.pro"), OpenKind::Frameless);
        AddProjectDocument(project);
        engine.clock.Advance(5);
        if (Pick(3) != 0)
            Measure();
    }

    // Comparing

    static void Compare(const CProject& found, const Items& expected)
    {
        ASSERT_EQ(found.channels.Count(), std::ssize(expected));
        std::vector<int> grouped;
        for (const Channel& channel : found.channels) {
            const Item& item = expected[channel.number - 1];
            ASSERT_EQ(QString(channel.settings.formula).remove(' '), expected.FormulaOf(item)) << channel.number;
            ASSERT_EQ(channel.settings.levels[0].valueText, expected.LimitOf(item)) << channel.number;
            if (item.grouped)
                grouped.push_back(channel.number - 1);
        }
        ASSERT_EQ(GetGroupChannels(found, {}), grouped);
    }

    void CompareRecording()
    {
        Flush();
        UpdateDataFileInfo(*project);
        std::size_t scan = 0;
        for (RecordedDataReader reader(*project); reader.Next(); ++scan) {
            ASSERT_LT(scan, m_rows.size());
            ASSERT_EQ(reader.Time(), m_rows[scan].time);
            for (int place = 0; place < std::ssize(m_saved); ++place)
                ASSERT_EQ(NumberOf(reader.Value(place)), m_rows[scan].ValueOf(m_saved[place]))
                    << "channel " << place + 1 << " in scan " << scan;
        }
        ASSERT_EQ(scan, m_rows.size());
    }

    ScriptedDevice& second = engine.devices.AddScripted(2);
    std::mt19937 m_random{static_cast<unsigned>(GetParam())};
    const bool m_fixedBlocks = GetParam() % 2 == 0;
    std::string m_played;
    std::shared_ptr<ConfigSession> m_session;
    Items m_saved;
    Items m_edited;
    Items m_clipboard;
    Items m_beforeCut; ///< until that is pasted
    Items m_afterCut;
    std::vector<Row> m_rows;
    int m_lastId = 0;
    int m_formulas = 0;
    int m_scan = 0;
};

/// Set ZELK_SEEDS for a longer search.
INSTANTIATE_TEST_SUITE_P(Seeds, EditSequences,
                         testing::Range(0, std::max(qEnvironmentVariableIntValue("ZELK_SEEDS"), 20)));

TEST_P(EditSequences, LeaveEachChannelWhatItIs)
{
    constexpr int Steps = 12;
    if (Pick(4) != 0)
        Measure();
    for (int step = 0; step < Steps && !HasFailure(); ++step) {
        const bool reopen = Pick(4) == 0;
        m_played += reopen ? " | reopen" : " | open";
        reopen ? Reopen() : Configure();
        SCOPED_TRACE(m_played);
        Compare(*project, m_saved);
        if (!m_rows.empty() && !HasFailure())
            CompareRecording();
    }
}

} // namespace
