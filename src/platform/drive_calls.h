#pragma once

#include "platform/drive.h"
#include "platform/file_error.h"
#include "platform/mounted_drives.h"

#include <QString>

#include <exception>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

/// Calls that another thread makes if the file is on a drive that may hang (drive.h). Any thread.
namespace platform {

/// The result of `call`, which must own what it uses, with its last error if there was one; `ifSilent` when there was
/// no answer.
template <class Call>
std::invoke_result_t<Call> CallDrive(Drive* drive, Call call, std::invoke_result_t<Call> ifSilent = {},
                                     DriveCall kind = DriveCall::Normal)
{
    if (!drive || Drive::BeingCalled())
        return call();
    struct Answer {
        explicit Answer(Call call) : call(std::move(call)) {}

        Call call;
        std::optional<std::invoke_result_t<Call>> result;
        std::exception_ptr exception;
        int code = 0;
        FileError error = FileError::None;
    };
    const auto answer = std::make_shared<Answer>(std::move(call));
    const auto work = [answer] {
        FailWith(0);
        try {
            answer->result.emplace(answer->call());
        } catch (...) {
            answer->exception = std::current_exception();
        }
        answer->code = LastErrorCode();
        answer->error = LastFileError();
    };
    if (!drive->MakeCall(work, kind))
        return ifSilent;
    if (answer->exception)
        std::rethrow_exception(answer->exception);
    if (answer->code != 0)
        FailWith(answer->code, answer->error);
    return std::move(*answer->result);
}

} // namespace platform
