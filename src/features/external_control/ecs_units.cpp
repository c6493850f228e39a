#include "features/external_control/ecs_units.h"

#include "common/files/paths.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/scan_requests.h"
#include "engine/project/runtime/start_options.h"
#include "features/batch/session/batch_manager.h"
#include "features/external_control/ecs_login.h"
#include "platform/stop_signal.h"

namespace {

enum class EcsCommand {
    Start = 1,
    Stop = 2,
    Prepare = 3
};

constexpr int BitsPerByte = 8;
constexpr std::uint16_t LowByte = 0xFF;

/// One request's view of a unit of the active session.
class SessionUnit {
public:
    static std::optional<SessionUnit> Find(int unit, ECSInfo& image)
    {
        auto session = TheBatchManager().Snapshot();
        if (!session->active || !session->HasUnit(unit))
            return std::nullopt;
        return SessionUnit(std::move(session), unit, image);
    }

    void RefreshEcsCoils()
    {
        m_image.coils[ecs::BatchActiveCoil] = !Request().starts.empty() || IsBatchRunning();
        m_image.coils[ecs::LoggedInCoil] = !Request().userName.isEmpty();
    }

    void RefreshEcsRegisters(RegisterArea range)
    {
        // Controllers rely on the register after the range counting too.
        const RegisterArea touched{range.first, range.count + 1};
        if (m_definition) {
            RefreshTexts(touched);
            RefreshInputs(touched);
        }
        if (touched.Holds(ecs::RequestFlag))
            m_image.registers[ecs::RequestFlag] = static_cast<std::uint16_t>(std::int64_t(Request().requestTime));
        TakeResult(&BatchUnitRequest::loginResult, ecs::LoginResult);
        TakeResult(&BatchUnitRequest::startResult, ecs::StartResult);
    }

    void ApplyEcsRegisters(RegisterArea written)
    {
        KeepFromDefaults(written);
        if (written.first >= ecs::FirstOfTexts)
            ApplyTexts();
        ApplyRequestFlag();
        ApplyBatchCommand();
    }

    void Reset()
    {
        const bool holdsNextInputs = !Request().starts.empty() && Request().changeTime != 0;
        if (!IsBatchRunning() || holdsNextInputs)
            return;
        m_image.filled.reset();
        for (int input = 0; m_definition && m_definition->forgetLastValues && input < ecs::InputCount; ++input)
            m_image.Clear(ecs::InputValue(input));
    }

private:
    SessionUnit(std::shared_ptr<const BatchSessionInfo> session, int unit, ECSInfo& image)
        : m_session(std::move(session)), m_unit(unit), m_image(image),
          m_definition(m_session->GetUnitDefinition(unit, image.registers[ecs::BatchCommand] >> BitsPerByte))
    {
    }

    const BatchUnitRequest& Request() const { return m_session->units[m_unit].request; }
    bool IsBatchRunning() const { return m_session->GetRunningBatchOfUnit(m_unit) != NoBatch; }
    int DefinitionIndex() const { return m_definition ? static_cast<int>(m_definition - m_session->masks.data()) : 0; }

    /// Only for a request that really changes, since it copies the whole session.
    void ChangeRequest(const std::function<void(BatchUnitRequest&)>& change) const
    {
        TheBatchManager().ChangeUnit(m_unit, [&](BatchUnitInfo& unit) { change(unit.request); });
    }

    /// Whether the area still has to be filled with the default of the next batch. Until an ordered batch has started,
    /// the area holds the inputs of that one.
    bool AwaitsDefault(RegisterArea area) const { return Request().starts.empty() && !m_image.TestAndMarkFilled(area); }

    void RefreshTexts(RegisterArea touched)
    {
        const BatchInputMask& definition = *m_definition;
        if (touched.Holds(ecs::BatchCaption.first))
            m_image.SetText(ecs::BatchCaption, definition.batchCaption);
        if (touched.Holds(ecs::BatchName.first) && AwaitsDefault(ecs::BatchName))
            m_image.SetText(ecs::BatchName,
                            definition.presetText.isEmpty() ? definition.lastBatchText : definition.presetText);
        if (touched.Holds(ecs::NumberCaption.first))
            m_image.SetText(ecs::NumberCaption, definition.numberCaption);
        if (touched.Holds(ecs::BatchNumber.first) && AwaitsDefault(ecs::BatchNumber))
            OfferBatchNumber();
    }

    void OfferBatchNumber()
    {
        const QString number = Request().cachedNumber.value_or(m_definition->GetNextBatchNumber(GetLocalTimeSeconds()));
        if (!Request().cachedNumber)
            ChangeRequest([&](BatchUnitRequest& request) { request.cachedNumber = number; });
        if (!m_image.TextOf(ecs::BatchNumber).startsWith(number))
            m_image.SetText(ecs::BatchNumber, number);
    }

    void RefreshInputs(RegisterArea touched)
    {
        for (int input = 0; input < ecs::InputCount; ++input) {
            const BatchMaskField& field = m_definition->fields[input];
            const RegisterArea value = ecs::InputValue(input);
            if (field.used && touched.Holds(ecs::InputName(0).first))
                m_image.SetText(ecs::InputName(input), field.caption);
            if (!field.used || !touched.Holds(ecs::InputValue(0).first) || !AwaitsDefault(value))
                continue;
            const QString offered = m_definition->forgetLastValues ? QString() : field.lastValue;
            m_image.SetText(value, field.numeric ? QString() : offered);
            if (field.numeric)
                m_image.registers[value.first] = static_cast<std::uint16_t>(LeadingInt(offered));
        }
    }

    void TakeResult(BatchRequestResult BatchUnitRequest::*result, int address)
    {
        if (Request().*result != BatchRequestResult::None) {
            ChangeRequest([&](BatchUnitRequest& request) {
                m_image.registers[address] = static_cast<std::uint16_t>(std::exchange(request.*result, {}));
            });
        }
    }

    QString InputText(int input) const
    {
        const RegisterArea value = ecs::InputValue(input);
        return m_definition->fields[input].numeric ? QString::number(m_image.registers[value.first])
                                                   : m_image.TextOf(value);
    }

    void KeepFromDefaults(RegisterArea written)
    {
        const auto keep = [&](RegisterArea area) {
            if (written.first < area.End() && area.first < written.End())
                m_image.filled.set(area.first);
        };
        keep(ecs::BatchName);
        keep(ecs::BatchNumber);
        for (int input = 0; input < ecs::InputCount; ++input)
            keep(ecs::InputValue(input));
    }

    void ApplyTexts()
    {
        const QString name = m_image.TextOf(ecs::BatchName), number = m_image.TextOf(ecs::BatchNumber);
        auto inputs = Request().inputs;
        for (int input = 0; m_definition && input < ecs::InputCount; ++input)
            inputs[input] = InputText(input);
        // Without a change time the last batch has used them up, and the same texts count again.
        if (Request().changeTime != 0 && name == Request().batchName && number == Request().batchNumber &&
            inputs == Request().inputs)
            return;
        ChangeRequest([&](BatchUnitRequest& request) {
            if (std::exchange(request.batchNumber, number) != number)
                request.cachedNumber = number.isEmpty() ? std::nullopt : std::optional(number);
            request.batchName = name;
            request.inputs = inputs;
            request.mask = DefinitionIndex();
            request.changeTime = GetLocalTimeSeconds();
        });
    }

    void ApplyRequestFlag()
    {
        const bool raised = m_image.registers[ecs::RequestFlag] != 0;
        if (raised ? Request().requestTime == 0 : Request().requestTime > 1)
            ChangeRequest([&](BatchUnitRequest& request) { request.requestTime = raised ? GetLocalTimeSeconds() : 0; });
    }

    void ApplyBatchCommand()
    {
        std::uint16_t& word = m_image.registers[ecs::BatchCommand];
        const auto command = static_cast<EcsCommand>(word & LowByte);
        word &= static_cast<std::uint16_t>(~LowByte);
        if (command == EcsCommand::Start && !IsBatchRunning()) {
            RequestStart();
        } else if (command == EcsCommand::Stop) {
            const bool isCertain = TheBatchManager().IsStopCertain(m_unit, Request().userName);
            PostCommand({.code = MF_CMD_BATCH_STOP,
                         .text1 = Request().userName,
                         .param4 = m_unit,
                         .orderTime = isCertain ? GetLocalTimeSeconds() : 0});
        } else if (command == EcsCommand::Prepare) {
            ChangeRequest([&](BatchUnitRequest& request) { request.mask = DefinitionIndex(); });
            PostCommand({.code = MF_CMD_BATCH_PREPARE, .text1 = Request().userName, .value = m_unit});
        }
    }

    bool HasAllInputs() const
    {
        if (m_image.TextOf(ecs::BatchName).isEmpty() ||
            (m_definition->numbering.used && m_image.TextOf(ecs::BatchNumber).isEmpty()))
            return false;
        for (int input = 0; input < ecs::InputCount; ++input) {
            const BatchMaskField& field = m_definition->fields[input];
            if (field.used && InputText(input) == (field.numeric ? "0" : ""))
                return false;
        }
        return true;
    }

    void RequestStart()
    {
        const bool accepted = m_definition && (!m_definition->allFieldsRequired || HasAllInputs());
        ChangeRequest([&](BatchUnitRequest& request) {
            request.startResult = accepted ? BatchRequestResult::Accepted : BatchRequestResult::Refused;
            request.mask = DefinitionIndex();
            if (accepted) {
                BatchUnitRequest start = request;
                start.starts.clear();
                request.starts.push_back(std::move(start));
            }
        });
        if (!accepted)
            return;
        m_image.Clear(ecs::BatchNumber);
        m_image.filled.reset();
        PostCommand({.code = MF_CMD_BATCH_START, .text1 = Request().userName, .param4 = m_unit});
    }

    std::shared_ptr<const BatchSessionInfo> m_session;
    int m_unit;
    ECSInfo& m_image;
    const BatchInputMask* m_definition; ///< null when none is available to the unit
};

/// One that is left standing would be carried out by whatever is written once the session runs.
void RefuseBatchCommand(ECSInfo& image)
{
    std::uint16_t& word = image.registers[ecs::BatchCommand];
    if (static_cast<EcsCommand>(word & LowByte) == EcsCommand::Start)
        image.registers[ecs::StartResult] = static_cast<std::uint16_t>(BatchRequestResult::Refused);
    word &= static_cast<std::uint16_t>(~LowByte);
}

void ApplyProjectCommand(ECSInfo& image)
{
    const std::uint16_t word = std::exchange(image.registers[ecs::ProjectCommand], 0);
    const QString name = image.TextOf(ecs::ProjectName);
    if (word == 0 || name.isEmpty())
        return;
    const auto projects = ProjectDocuments();
    auto found = std::ranges::find_if(projects, [&](const auto& project) {
        return GetFileBaseName(project->files.path).compare(name, Qt::CaseInsensitive) == 0;
    });
    if (found == projects.end()) {
        found = std::ranges::find_if(projects, [&](const auto& project) {
            return GetFileNameOfPath(project->files.path).contains(name, Qt::CaseInsensitive);
        });
    }
    if (found == projects.end())
        return;
    CProject& project = **found;
    const auto command = static_cast<EcsCommand>(word);
    if (command == EcsCommand::Start && !project.IsMeasuring()) {
        PostCommand({.code = MF_CMD_START_PROJECT,
                     .param2 = static_cast<int>(StartByMachine.Raw()),
                     .projectGuid = project.settings.guid},
                    PostMode::UnlessQueuedForProject);
    } else if (command == EcsCommand::Stop && project.IsMeasuring()) {
        RequestStop(project);
    } else if (command == EcsCommand::Stop) {
        TheDAManager().GiveUpStarts(project);
        // A start that no longer waits for its devices cannot be given up, and is stopped once it measures.
        PostCommand({.code = MF_CMD_REMOTE_STOP, .projectGuid = project.settings.guid},
                    PostMode::UnlessQueuedForProject);
    }
}

} // namespace

bool EcsUnits::AwaitSession()
{
    return platform::IsStopRequested() || TheBatchManager().MayRestoreBatches();
}

std::vector<bool> EcsUnits::ReadCoils(int unit, RegisterArea range)
{
    const std::scoped_lock lock(m_lock);
    ECSInfo& image = GetEcsUnit(unit);
    if (auto inSession = SessionUnit::Find(unit, image))
        inSession->RefreshEcsCoils();
    std::vector<bool> coils;
    for (int coil = range.first; coil < range.End(); ++coil)
        coils.push_back(image.coils[coil]);
    return coils;
}

std::vector<std::uint16_t> EcsUnits::ReadRegisters(int unit, RegisterArea range)
{
    const std::scoped_lock lock(m_lock);
    ECSInfo& image = GetEcsUnit(unit);
    if (auto inSession = SessionUnit::Find(unit, image))
        inSession->RefreshEcsRegisters(range);
    std::vector values(image.registers.begin() + range.first, image.registers.begin() + range.End());
    HidePassword(range.first, values);
    return values;
}

void EcsUnits::WriteRegisters(int unit, int first, std::span<const std::uint16_t> values)
{
    const RegisterArea written{first, static_cast<int>(values.size())};
    std::unique_lock lock(m_lock);
    ECSInfo& image = GetEcsUnit(unit);
    std::ranges::copy(values, image.registers.begin() + first);
    auto inSession = SessionUnit::Find(unit, image);
    if (inSession)
        inSession->ApplyEcsRegisters(written);
    else
        RefuseBatchCommand(image);
    ApplyProjectCommand(image);
    if (!inSession || first < ecs::LoginTrigger.first || written.End() > ecs::LoginTrigger.End())
        return;
    const EcsLogin login = TakeEcsLogin(image);
    // The login may ask a directory server, which takes its time.
    lock.unlock();
    LogInAtUnits(login, m_logins);
}

void EcsUnits::ResetEcsUnit(int unit)
{
    const std::scoped_lock lock(m_lock);
    if (auto inSession = SessionUnit::Find(unit, GetEcsUnit(unit)))
        inSession->Reset();
}

void EcsUnits::Clear()
{
    const std::scoped_lock lock(m_lock);
    m_images.clear();
}

bool IsForProjects(int first, std::span<const std::uint16_t> values)
{
    const RegisterArea written{first, static_cast<int>(values.size())};
    return written.End() <= ecs::ProjectName.End() &&
           (!written.Holds(ecs::BatchCommand) || values[ecs::BatchCommand - first] == 0);
}

void HidePassword(int first, std::span<std::uint16_t> values)
{
    for (int address = first; std::uint16_t & value : values) {
        if (ecs::Password.Holds(address++))
            value = 0;
    }
}
