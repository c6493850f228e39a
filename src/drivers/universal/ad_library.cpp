#include "drivers/universal/ad_library.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "drivers/universal/user_library.h"

#include <algorithm>

namespace {

/// In the order of `ADEntry`.
constexpr std::array EntryNames = {"DLLOpen",      "DLLClose",      "DLLSendData",    "DLLPrepareGetData", "DLLGetData",
                                   "DLLGetString", "DLLPrepareCmd", "DLLCleanupCmd",  "DLLTestCmd",        "DLLSendCmd",
                                   "DLLEvaluate",  "DLLReceive",    "DLLTestReceive", "DLLOutputCmd"};
static_assert(EntryNames.size() == static_cast<std::size_t>(ADEntry::Count));

constexpr std::size_t BlockWords = 8;
constexpr QLatin1String ForeignExtension(".dll");

struct Arguments {
    Arguments(void* pointer, std::initializer_list<int> words) : pointers{pointer}
    {
        std::ranges::copy(words, numbers.begin());
    }

    template <class Function>
    auto PassTo(void* function)
    {
        return reinterpret_cast<Function*>(function)(pointers.data(), numbers.data(), &error);
    }

    std::array<void*, BlockWords> pointers;
    std::array<std::int32_t, BlockWords> numbers = {};
    std::int32_t error = 0;
};

QString FileOf(const QString& written)
{
    QString path = ApplyPathSubstitutions(written);
    if (path.endsWith(ForeignExtension, Qt::CaseInsensitive))
        path = path.chopped(ForeignExtension.size()) + ".so";
    return path.contains('/') || path.contains('\\') ? path : JoinPath(GetProgramFolders().program, path);
}

} // namespace

ADLibrary::ADLibrary(const ADLibrarySettings& settings)
{
    if (!settings.active || settings.path.isEmpty())
        return;
    const QString path = FileOf(settings.path);
    if (!FileExists(path))
        return;
    if (!m_library.Load(path))
        WriteTrace("Error loading ADDLL");
    std::ranges::transform(EntryNames, m_entries.begin(),
                           [this](const char* name) { return m_library.FindEntry(name); });
}

ADLibrary::Answer ADLibrary::Call(ADEntry entry, void* pointer, std::initializer_list<int> numbers) const
{
    Arguments arguments(pointer, numbers);
    const int result = arguments.PassTo<ZelkUserFunction>(Address(entry));
    return {result, arguments.numbers.front(), arguments.error, arguments.pointers.front()};
}

float ADLibrary::Evaluate(char* reply, int size, int position, int length, int deviceIndex) const
{
    return Arguments(reply, {size, position, length, deviceIndex})
        .PassTo<ZelkValueFunction>(Address(ADEntry::DLLEvaluate));
}

int ADLibrary::Transform(ADEntry entry, QByteArray& command, const std::array<int, 3>& furtherNumbers) const
{
    if (!Has(entry))
        return 0;
    QByteArray buffer = command + QByteArray(ZELK_COMMAND_ROOM, '\0');
    const auto [first, second, third] = furtherNumbers;
    const Answer answer = Call(entry, buffer.data(), {static_cast<int>(command.size()), first, second, third});
    const qsizetype count = answer.pointer == buffer.constData()
                                ? std::min<qsizetype>(answer.firstNumber, buffer.size())
                                : answer.firstNumber;
    command = answer.pointer && count > 0 ? QByteArray(static_cast<const char*>(answer.pointer), count) : QByteArray();
    return answer.error;
}
