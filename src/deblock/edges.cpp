/*
 * Instantiates EdgeFilter on the encoder's records for both sample types.
 */
#include "deblock/edges.inl"

#include "deblock/encoder_records.h"

namespace h264out {

template class EdgeFilter<uint8_t, EncoderRecords>;
template class EdgeFilter<uint16_t, EncoderRecords>;

}  // namespace h264out
