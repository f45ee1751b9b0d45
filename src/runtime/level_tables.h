#pragma once

#include "runtime/cpu_level.h"

// Defines `function`, which returns the kernel table of a processor level:
//
//   template <class Pixel> const Table<Pixel>& function(CpuLevel level);
//
// The tables come from a *_level.cpp file, which is compiled once per processor level. It defines `constant`,
// a table for each sample type, in the namespace of its level.
#define H264OUT_TABLES_BY_LEVEL(Table, constant, function)                        \
  H264OUT_DECLARE_TABLE(plain, Table, constant)                                   \
  H264OUT_DECLARE_TABLE(sse2, Table, constant)                                    \
  H264OUT_DECLARE_TABLE(ssse3, Table, constant)                                   \
  H264OUT_DECLARE_TABLE(sse41, Table, constant)                                   \
  H264OUT_DECLARE_TABLE(avx, Table, constant)                                     \
  H264OUT_DECLARE_TABLE(avx2, Table, constant)                                    \
  template <class Pixel>                                                          \
  const Table<Pixel>& function(CpuLevel level) {                                  \
    static constexpr const Table<Pixel>* kLevels[kCpuLevelCount] = {              \
        &plain::constant<Pixel>, &sse2::constant<Pixel>, &ssse3::constant<Pixel>, \
        &sse41::constant<Pixel>, &avx::constant<Pixel>,  &avx2::constant<Pixel>}; \
    return *kLevels[static_cast<int>(level)];                                     \
  }                                                                               \
  template const Table<uint8_t>& function(CpuLevel level);                        \
  template const Table<uint16_t>& function(CpuLevel level);

#define H264OUT_DECLARE_TABLE(level, Table, constant)       \
  namespace level {                                         \
  template <class Pixel>                                    \
  extern const Table<Pixel> constant;                       \
  extern template const Table<uint8_t> constant<uint8_t>;   \
  extern template const Table<uint16_t> constant<uint16_t>; \
  }
