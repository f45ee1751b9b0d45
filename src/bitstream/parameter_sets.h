#pragma once

#include "bitstream/bit_writer.h"
#include "records/source_frame.h"
#include "settings/coding_params.h"

// These functions write the NAL units that are neither slices nor SEI messages: parameter sets, the access
// unit delimiter, and the end of the sequence. Each appends one unit. `scratch` holds the payload meanwhile,
// and can be any writer that is not in use.
namespace h264out {

// Whether the parameter sets of the profile have a chroma format, bit depths and scaling lists (clause
// 7.3.2.1.1).
bool has_high_syntax(const SeqParams& seq);

void write_sps(BitWriter& scratch, BitWriter& out, const SeqParams& seq, bool start_code);

// Appends nothing if the settings have no auxiliary format.
void write_sps_extension(BitWriter& scratch, BitWriter& out, const SeqExtParams& ext, bool start_code);

void write_pps(BitWriter& scratch, BitWriter& out, const SeqParams& seq, const PicParams& pic,
               bool start_code);

void write_access_unit_delimiter(BitWriter& out, PictureType type, bool start_code);
void write_end_of_sequence(BitWriter& out, bool start_code);

}  // namespace h264out
