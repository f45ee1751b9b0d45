/*
 * Encodes four seconds of a moving pattern:  encode_frames OUTPUT.264
 */
#include <h264out/h264out.h>
#include <stdio.h>

enum { WIDTH = 640, HEIGHT = 360, FRAMES = 100 };

/* Takes the stream. The ByteStream is the first member, so its functions can convert their pointer to it into
 * one to the whole record. */
typedef struct {
  ByteStream stream;
  FILE* file;
  uint8_t area[65536];
} Output;

static uint32_t chunk_size(ByteStream* stream) {
  return sizeof((Output*)stream)->area;
}

static void* request(ByteStream* stream, uint32_t size) {
  Output* output = (Output*)stream;
  return size <= sizeof output->area && !ferror(output->file) ? output->area : NULL;
}

static void confirm(ByteStream* stream, uint32_t size) {
  Output* output = (Output*)stream;
  fwrite(output->area, 1, size, output->file);
}

static int32_t auxinfo(ByteStream* stream, uint64_t offset, uint32_t id, void* data, uint32_t size) {
  (void)stream, (void)offset, (void)id, (void)data, (void)size;
  return 0;
}

/* Draws a frame in planar 4:2:0: all of Y, then Cb, then Cr. */
static void draw(uint8_t* frame, int number) {
  for (int y = 0; y < HEIGHT; ++y)
    for (int x = 0; x < WIDTH; ++x) *frame++ = (uint8_t)((x + 2 * number) ^ (y + number));
  for (int i = 0; i < WIDTH * HEIGHT / 2; ++i) *frame++ = 128;
}

static int encode(Output* output) {
  EncoderSettings settings;
  h264OutVideoDefaultSettings(H264OUT_TYPE_HIGH, WIDTH, HEIGHT, 25, H264OUT_PROGRESSIVE, NULL, &settings,
                              NULL);
  settings.bit_rate = 1000000;
  settings.write_settings_info = 0;

  static uint8_t frame[WIDTH * HEIGHT * 3 / 2];
  EncoderInstance* encoder = h264OutVideoNew(NULL, &settings);
  int good = encoder != NULL && h264OutVideoInit(encoder, &output->stream, 0, NULL) == H264OUT_OK;
  for (int i = 0; good && i < FRAMES; ++i) {
    draw(frame, i);
    good = h264OutVideoPutFrame(encoder, frame, 0, WIDTH, HEIGHT, H264OUT_FOURCC_I420, 0, NULL) == H264OUT_OK;
  }
  good = good && h264OutVideoDone(encoder, 0) == H264OUT_OK;
  h264OutVideoFree(encoder);
  return good;
}

int main(int count, char** arguments) {
  static Output output = {{NULL, request, confirm, NULL, chunk_size, auxinfo}, NULL, {0}};
  if (count == 2) output.file = fopen(arguments[1], "wb");
  if (output.file == NULL) {
    fputs("usage: encode_frames OUTPUT.264\n", stderr);
    return 1;
  }
  const int good = encode(&output);
  return fclose(output.file) == 0 && good ? 0 : 1;
}
