// A configuration module as the library looks for it. Its parameter set is the size of the picture and the
// bit rate.
#include <h264out/h264out.h>
#include <string.h>

static void get_param_set(EncoderSettings* settings, uint8_t* buffer, uint32_t* size) {
  memcpy(buffer, &settings->width, 4);
  memcpy(buffer + 4, &settings->height, 4);
  memcpy(buffer + 8, &settings->bit_rate, 4);
  *size = 12;
}

H264OUT_API HostFunction AVCConfigGetAPIExt(uint32_t id);

HostFunction AVCConfigGetAPIExt(uint32_t id) {
  return id == 0x2010 ? (HostFunction)get_param_set : NULL;
}
