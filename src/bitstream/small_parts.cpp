// The writer for streams with sub-macroblocks of all types.
#include "bitstream/slice_data.inl"

namespace h264out {

template const int16_t* SliceDataWriter::write_with<MotionDetail::blocks>(int32_t, const int16_t*);

}  // namespace h264out
