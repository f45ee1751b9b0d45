#pragma once

#include "bit_reader.h"
#include "bitstream/slice_header.h"
#include "settings/coding_params.h"

// Parameter sets and slice headers read back as clauses 7.3.2, 7.3.3 and E.1 have them. Values that the
// syntax leaves out stay as they are in a new record.
namespace h264out::test {

SeqParams parse_sps(RbspReader& reader);
PicParams parse_pps(RbspReader& reader, const SeqParams& seq);
SliceHeaderFields parse_slice_header(RbspReader& reader, const SeqParams& seq, const PicParams& pic,
                                     int nal_type, int nal_ref_idc);

}  // namespace h264out::test
