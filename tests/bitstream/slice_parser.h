#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bit_reader.h"
#include "bitstream/mb_syntax_context.h"
#include "mb_grid.h"

// Reads slice_data() element by element as clauses 7.3.4, 7.3.5, 9.2 and 9.3 describe it.
namespace h264out::test {

struct ParsedMb {
  bool skip = false, field = false, transform_8x8 = false;
  int mb_type = 0;  // of the standard, for the slice type
  int sub_mb_type[4] = {};
  std::array<int, 16> intra_rem = {};  // by luma4x4BlkIdx: -1 for the predicted mode
  int chroma_pred_mode = 0;
  int ref_idx[2][4] = {};  // 0 where it is not sent
  int mvd[2][4][2] = {};
  int cbp = 0;
  int qp = 0;
  size_t bits = 0;              // of macroblock_layer()
  std::vector<int16_t> levels;  // of all blocks that are coded, complete with zeros; or samples

  // Later macroblocks depend on these.
  enum Kind { kINxN, kI16x16, kIPcm, kInter, kDirect } kind = kINxN;
  int total_coeff[3][16] = {};
  bool coded[3][17] = {};  // the DC block last

  bool intra() const { return kind <= kIPcm; }
};

class SliceParser {
 public:
  // `grid` gives the shape of the picture; field flags of MBAFF pairs are read from the slice.
  SliceParser(const SliceSyntax& syntax, MbGrid grid, RbspReader& reader);

  // Returns all macroblocks up to the end of the slice, by address.
  std::vector<ParsedMb> parse();
  bool ok() const { return ok_; }

 private:
  struct Neighbour {
    const ParsedMb* mb;  // null: not available
    int x, y;            // in blocks of 4x4
  };
  Neighbour neighbour(int x, int y, int w = 16, int h = 16) const;
  const ParsedMb* mb_a() const { return neighbour(-1, 0).mb; }
  const ParsedMb* mb_b() const { return neighbour(0, -1).mb; }

  // These are the parts of the CABAC decoder.
  void start_arithmetic();
  int decision(int ctx_idx);
  int bypass();
  int terminate();
  int unary(int first, int other);
  int exp_golomb(int k);

  bool inferred_field() const;
  bool read_skip_cabac();
  void read_field_flag();
  void macroblock_layer();
  int read_mb_type();
  int intra_type_cabac(int prefix_ctx, int luma, int chroma, int chroma_ac, int mode0, int mode1);
  void classify(int type);
  void read_sub_types();
  void read_transform_flag();
  void read_intra_modes();
  void read_chroma_mode();
  void read_motion();
  int read_ref_idx(int list, int quadrant);
  int read_mvd(int list, int quadrant, int component);
  void read_cbp();
  void read_qp_delta();
  void read_samples();
  void read_residual();
  void block(int cat, int plane, int x, int y, int size);
  std::vector<int> block_cabac(int cat, int plane, int x, int y, int size);
  std::vector<int> block_cavlc(int cat, int plane, int x, int y, int size);
  int read_level(int suffix_length);

  const SliceSyntax& s_;
  MbGrid grid_;
  RbspReader& r_;
  std::vector<ParsedMb> mbs_;
  ParsedMb* mb_ = nullptr;
  int address_ = 0;
  bool top_skipped_ = false;
  int qp_, last_delta_ = 0;
  bool ok_ = true;
  int partitions_[4] = {};  // part that each quadrant belongs to, by its first quadrant
  int uses_[2][4] = {};     // lists that the partitions use

  uint32_t range_ = 0, offset_ = 0;
  std::array<uint8_t, 1024> state_ = {}, mps_ = {};
};

}  // namespace h264out::test
