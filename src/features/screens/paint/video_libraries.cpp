#include "features/screens/paint/video_libraries.h"

#include "common/log/log.h"
#include "platform/library.h"

namespace {

struct LoadedLibraries : VideoLibraries {
    LoadedLibraries()
    {
        // The first also gives the entries of those that it needs itself.
        complete = format.Load("libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR)) &&
                   scale.Load("libswscale.so." AV_STRINGIFY(LIBSWSCALE_VERSION_MAJOR));
#define RESOLVE_ENTRY(name) complete = complete && (format.Resolve(#name, name) || scale.Resolve(#name, name));
        VIDEO_ENTRIES(RESOLVE_ENTRY)
#undef RESOLVE_ENTRY
        if (!complete)
            WriteLogLine("Videos cannot be played: " + format.ErrorText() + scale.ErrorText());
    }

    platform::Library format;
    platform::Library scale;
    bool complete = false;
};

} // namespace

const VideoLibraries* VideoLibraries::Get()
{
    static const auto* const loaded = new LoadedLibraries; // never unloaded: they start threads of their own
    return loaded->complete ? loaded : nullptr;
}
