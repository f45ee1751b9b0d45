#pragma once

#include <h264out/messages.h>

#include <cstdint>

#include "engine/statistics.h"
#include "engine/video_callback.h"
#include "settings/internal_settings.h"

// Make the messages that the host gets with each access unit.
namespace h264out {

StreamInfoMessage stream_info_message(const InternalSettings& settings, uint32_t bit_rate);
GopInfoMessage gop_info_message(const InternalSettings& settings, const OutputRecord& record);
ParameterSetsMessage parameter_sets_message(const OutputRecord& record);
PictureInfoMessage picture_info_message(const InternalSettings& settings, const OutputRecord& record);
PictureTimingMessage picture_timing_message(const PictureTimingValues& timing);
BufferingPeriodMessage buffering_period_message(const BufferingPeriodValues& period);
// `before` are the statistics as they were after the picture before.
EncoderStatisticsMessage encoder_statistics_message(const EncoderStatistics& now,
                                                    const EncoderStatistics& before);
BufferFullnessMessage buffer_fullness_message(const InternalSettings& settings,
                                              const EncoderStatistics& statistics);
PictureSizeMessage picture_size_message(const SizeHistory& sizes);

}  // namespace h264out
