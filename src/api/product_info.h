#pragma once

#include <cstdint>

namespace h264out {

inline constexpr char kEditionName[] = "Tessalvorne (Fieldline Edition)";
inline constexpr char kVersion[] = H264OUT_VERSION;  // from CMakeLists.txt

// Answers the host's questions about the library (ProductInfoFunction in the public header).
int32_t answer_product_info(uint32_t item, void* buffer);

}  // namespace h264out
