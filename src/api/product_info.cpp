/*
 * Answers one question of the host per call by writing a text or a 32-bit number to the start of
 * its buffer.
 */
#include "api/product_info.h"

#include <h264out/h264out.h>

#include <cstring>
#include <string_view>

namespace h264out {

int32_t answer_product_info(uint32_t item, void* buffer) {
  if (buffer == nullptr) return H264OUT_ERROR;
  char* text_end = static_cast<char*>(buffer);
  // Moves text_end on by what was written, so that the product name can be joined from two parts.
  const auto write_text = [&](std::string_view text) { text_end += text.copy(text_end, text.size()); };
  // Copies bytes because the host's buffer need not be aligned for a uint32_t.
  const auto write_number = [&](uint32_t number) { std::memcpy(buffer, &number, sizeof number); };
  switch (item) {
    case H264OUT_PRODUCT_NAME:
      write_text(kEditionName);
      write_text(" AVC/H.264 Encoder");
      return H264OUT_OK;
    case H264OUT_PRODUCT_NUMBER_1:
      write_number(4);
      return H264OUT_OK;
    case H264OUT_PRODUCT_NUMBER_2:
      write_number(2);
      return H264OUT_OK;
    case H264OUT_PRODUCT_VERSION:
      write_text(kVersion);
      return H264OUT_OK;
    case H264OUT_PRODUCT_PLATFORM:
      write_text("QXPLATFORM_X64");
      return H264OUT_OK;
    default:
      return H264OUT_ERROR;
  }
}

}  // namespace h264out
