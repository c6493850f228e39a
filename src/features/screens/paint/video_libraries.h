#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

#define VIDEO_ENTRIES(ENTRY)                                                                                           \
    ENTRY(av_find_best_stream)                                                                                         \
    ENTRY(av_find_input_format)                                                                                        \
    ENTRY(av_frame_alloc)                                                                                              \
    ENTRY(av_frame_free)                                                                                               \
    ENTRY(av_freep)                                                                                                    \
    ENTRY(av_log_set_level)                                                                                            \
    ENTRY(av_malloc)                                                                                                   \
    ENTRY(av_packet_alloc)                                                                                             \
    ENTRY(av_packet_free)                                                                                              \
    ENTRY(av_packet_unref)                                                                                             \
    ENTRY(av_read_frame)                                                                                               \
    ENTRY(avcodec_alloc_context3)                                                                                      \
    ENTRY(avcodec_free_context)                                                                                        \
    ENTRY(avcodec_is_open)                                                                                             \
    ENTRY(avcodec_open2)                                                                                               \
    ENTRY(avcodec_parameters_to_context)                                                                               \
    ENTRY(avcodec_receive_frame)                                                                                       \
    ENTRY(avcodec_send_packet)                                                                                         \
    ENTRY(avformat_alloc_context)                                                                                      \
    ENTRY(avformat_close_input)                                                                                        \
    ENTRY(avformat_open_input)                                                                                         \
    ENTRY(avio_alloc_context)                                                                                          \
    ENTRY(avio_context_free)                                                                                           \
    ENTRY(sws_freeContext)                                                                                             \
    ENTRY(sws_getCachedContext)                                                                                        \
    ENTRY(sws_scale)

/// The functions of FFmpeg that a clip needs. They are loaded with the first clip: the libraries bring more than a
/// hundred others along, which no start of the program should wait for.
struct VideoLibraries {
    /// Null when they are not installed, which is logged once. Any thread.
    static const VideoLibraries* Get();

#define DECLARE_ENTRY(name) decltype(&::name) name = nullptr;
    VIDEO_ENTRIES(DECLARE_ENTRY)
#undef DECLARE_ENTRY
};
