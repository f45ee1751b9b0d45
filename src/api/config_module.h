#pragma once

#include <h264out/encoder_settings.h>

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "runtime/dynamic_library.h"
#include "runtime/host_callbacks.h"

namespace h264out {

// The optional configuration module. It turns a host's settings into a parameter set that the stream carries
// as user data.
class ConfigModule {
 public:
  // Returns false if there is no module, or the file is not one.
  bool load(const HostCallbacks& host);
  void unload();
  bool loaded() const { return get_function_ != nullptr; }

  // Returns the parameter set, which is empty if the module has none for these settings.
  std::pmr::vector<uint8_t> param_set(EncoderSettings settings, std::pmr::memory_resource* memory) const;

 private:
  using GetFunction = HostFunction (*)(uint32_t id);

  DynamicLibrary library_;
  GetFunction get_function_ = nullptr;
};

}  // namespace h264out
