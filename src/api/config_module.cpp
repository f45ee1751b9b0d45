/*
 * Loads an optional library by name and asks its one lookup function, by number, for the routine
 * that writes a parameter set.
 */
#include "api/config_module.h"

namespace h264out {
namespace {

constexpr char kModuleName[] = "qesh_pintlemod";
constexpr uint32_t kGetParamSet = 0x2010;
constexpr uint32_t kMaxParamSet = 4096;

// Writes a parameter set to the zeroed buffer of kMaxParamSet bytes, and its size to `size`.
using GetParamSet = void (*)(EncoderSettings* settings, uint8_t* buffer, uint32_t* size);

}  // namespace

bool ConfigModule::load(const HostCallbacks& host) {
  // This clears the old function pointer too, so loaded() is false after the early return below.
  unload();
  library_ = DynamicLibrary(kModuleName);
  if (!library_.loaded()) return false;
  get_function_ = reinterpret_cast<GetFunction>(library_.find("AVCConfigGetAPIExt"));
  if (!loaded()) {
    host.wrn_printf("failed to load avc config module.");
    unload();
  }
  return loaded();
}

void ConfigModule::unload() {
  get_function_ = nullptr;
  library_ = DynamicLibrary();
}

// Call this only while loaded() is true, since get_function_ is called unchecked. The module gets
// a pointer to a copy of the settings, so the caller's stay as they are.
std::pmr::vector<uint8_t> ConfigModule::param_set(EncoderSettings settings,
                                                  std::pmr::memory_resource* memory) const {
  std::pmr::vector<uint8_t> bytes(memory);
  const auto get_param_set = reinterpret_cast<GetParamSet>(get_function_(kGetParamSet));
  if (get_param_set == nullptr) return bytes;
  bytes.resize(kMaxParamSet);
  uint32_t size = 0;
  get_param_set(&settings, bytes.data(), &size);
  // A reported size of 4096 is kept, while 4097 gives an empty set.
  bytes.resize(size <= kMaxParamSet ? size : 0);
  return bytes;
}

}  // namespace h264out
