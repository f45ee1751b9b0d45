// Here is the writer for streams that have all types of sub-macroblocks. Only transrating needs it.
#include "bitstream/slice_data.inl"

namespace h264out {

template const int16_t* SliceDataWriter::write_with<MotionDetail::blocks>(int32_t, const int16_t*);

}  // namespace h264out
