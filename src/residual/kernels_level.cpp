/*
 * Gathers the residual and intra prediction kernels into one table of function pointers for each
 * sample type. The included .inl files come first, since the table takes the addresses of their
 * templates, and the namespace named by H264OUT_LEVEL keeps the tables of different levels apart.
 */
#include "residual/intra_blocks.inl"
#include "residual/measure.inl"
#include "residual/packing.inl"
#include "residual/recode.inl"

namespace h264out::H264OUT_LEVEL {

// `extern` gives the constant external linkage, so that other translation units can refer to it.
// Designated initialisers must keep the order of the struct's members. Within arrays position is
// the index: try_4x4[1] measures by SATD, and transform[2] must be the kLumaHalf form because that
// is its value in BlockArea.
template <typename Pixel>
extern constexpr ResidualKernels<Pixel> kResidualKernels = {
    .code_i16x16 = code_i16x16<Pixel>,
    .code_inter_t4 = code_inter<4, Pixel>,
    .code_inter_t8 = code_inter<8, Pixel>,
    .code_4x4 = code_intra<4, Pixel>,
    .code_8x8 = code_intra<8, Pixel>,
    .code_chroma = {code_chroma<kChroma420, Pixel>, code_chroma<kChroma422, Pixel>,
                    code_chroma<kChroma444, Pixel>},
    .predict_16x16 = predict_16x16<Pixel>,
    .predict_chroma = {predict_chroma<8, 8, Pixel>, predict_chroma<8, 16, Pixel>,
                       predict_chroma<16, 16, Pixel>},
    .chroma_satds = chroma_satds<Pixel>,
    .try_4x4 = {try_modes<4, false, Pixel>, try_modes<4, true, Pixel>},
    .try_8x8 = {try_modes<8, false, Pixel>, try_modes<8, true, Pixel>},
    .code_i4x4 = code_intra_blocks<Pixel>(),
    .luma_bits = luma_bits<Pixel>,
    .dc_bits = dc_bits<Pixel>,
    .chroma_bits = chroma_bits<Pixel>,
    .pack_4x4 = pack_4x4,
    .pack_8x8 = pack_8x8,
    .transform = {transform_area<4, kLumaQuadrant, Pixel>, transform_area<4, kChromaQuadrant, Pixel>,
                  transform_area<8, kLumaHalf, Pixel>, transform_area<4, kBlock4x4, Pixel>,
                  transform_area<8, kBlock8x8, Pixel>},
    .rebuild = {rebuild_area<4, kLumaQuadrant, Pixel>, rebuild_area<4, kChromaQuadrant, Pixel>,
                rebuild_area<8, kLumaHalf, Pixel>, rebuild_area<4, kBlock4x4, Pixel>,
                rebuild_area<8, kBlock8x8, Pixel>},
    .divide = {divide_blocks<4, Coefficient<Pixel>>, divide_blocks<8, Coefficient<Pixel>>},
    .predict_4x4 = predict_block<4, Pixel>,
    .predict_8x8 = predict_block<8, Pixel>,
};

// Explicit instantiation emits the table here, along with the kernels it points to.
template const ResidualKernels<uint8_t> kResidualKernels<uint8_t>;
template const ResidualKernels<uint16_t> kResidualKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL
