#pragma once

#include "engine/settings/login/login_guard.h"
#include "features/external_control/ecs_info.h"

#include <map>
#include <mutex>
#include <span>
#include <vector>

/// The images through which controllers see and work the units of the batch session. Units count from 0; one that the
/// session lacks still takes project commands. The caller has checked the ranges. Any thread.
class EcsUnits {
public:
    /// Nobody knows yet which batches run, or the program is ending. A command that is taken now would be lost.
    static bool AwaitSession();

    std::vector<bool> ReadCoils(int unit, RegisterArea range);
    /// The password reads as zeros.
    std::vector<std::uint16_t> ReadRegisters(int unit, RegisterArea range);
    /// Stores the values and does what they ask for.
    void WriteRegisters(int unit, int first, std::span<const std::uint16_t> values);

    /// A batch has started on the unit: the next reads bring the defaults of the batch after it.
    void ResetEcsUnit(int unit);
    void Clear();

private:
    ECSInfo& GetEcsUnit(int unit) { return m_images[unit]; }

    std::mutex m_lock;
    std::map<int, ECSInfo> m_images;
    LoginGuard m_logins;
};

/// Whether the values, written from `first` on, can work projects alone.
bool IsForProjects(int first, std::span<const std::uint16_t> values);
/// Replaces by 0 those values of the registers from `first` on that belong to the password.
void HidePassword(int first, std::span<std::uint16_t> values);
