/*
 * Collects the kernels of one processor level in a constant table for each sample type. The
 * included files supply the kernels as templates, and the table holds their addresses. It lies in
 * the level's namespace, so the tables of several levels can be linked into one program.
 */
#include "pixel/blocks.inl"
#include "pixel/interp.inl"
#include "pixel/metrics.inl"
#include "pixel/planes.inl"
#include "pixel/stats.inl"

namespace h264out::H264OUT_LEVEL {

// Arrays of three follow BlockWidth: widths 4, 8 and 16 give the indices 0, 1 and 2. add_energy
// takes no Pixel, since coefficients are int16_t at either depth.
template <typename Pixel>
extern constexpr PixelKernels<Pixel> kPixelKernels = {
    .sad = {kBlockMetric<Sad, Pixel>,
            {sad_of_four<4, Pixel>, sad_of_four<8, Pixel>, sad_of_four<16, Pixel>},
            {sad_of_four_averages<4, Pixel>, sad_of_four_averages<8, Pixel>,
             sad_of_four_averages<16, Pixel>}},
    .ssd = kBlockMetric<Ssd, Pixel>,
    .satd = kBlockMetric<Satd, Pixel>,
    .copy = kBlockCopy<Pixel>,
    .sad_with_part_minima = sad_with_part_minima<Pixel>,
    .four_sads_with_part_minima = four_sads_with_part_minima<Pixel>,
    .predict_luma = predict_luma<Pixel>,
    .predict_chroma = predict_chroma<Pixel>,
    .predict_cb_and_cr = predict_cb_and_cr<Pixel>,
    .fill_half_sample_area = fill_half_sample_area<Pixel>,
    .weight_uni = {weight_uni<4, Pixel>, weight_uni<8, Pixel>, weight_uni<16, Pixel>},
    .weight_bi = {weight_bi<4, Pixel>, weight_bi<8, Pixel>, weight_bi<16, Pixel>},
    .weight_row = weight_row<Pixel>,
    .sad_to_value = sad_to_value<Pixel>,
    .deviation4x4 = deviation4x4<Pixel>,
    .activity = activity<Pixel>,
    .sum_and_range = sum_and_range<Pixel>,
    .add_energy = add_energy,
    .plane_ssd = plane_ssd<Pixel>,
    .plane_ssim = plane_ssim<Pixel>,
};

// Explicit instantiation puts both tables, and the kernels they point to, into this object file.
template const PixelKernels<uint8_t> kPixelKernels<uint8_t>;
template const PixelKernels<uint16_t> kPixelKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL
