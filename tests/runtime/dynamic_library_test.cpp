/*
 * Checks that a library is looked for beside the program and not among the system's, using a copy
 * of the maths library as the module to load.
 */
#include "runtime/dynamic_library.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

namespace h264out {
namespace {

TEST(DynamicLibrary, LoadsOnlyFromItsOwnFolder) {
  DynamicLibrary system_library("libm");
  EXPECT_FALSE(system_library.loaded());
  EXPECT_NE(system_library.error(), "");
  // The process itself has malloc, so this would find it if a failed load fell back to a global
  // search.
  EXPECT_EQ(system_library.find("malloc"), nullptr);
}

TEST(DynamicLibrary, FindsExportedFunctions) {
  // The pointer's type picks the overload for double, whose address leads dladdr to the maths
  // library's file.
  double (*const cosine)(double) = std::cos;
  Dl_info maths{};
  ASSERT_NE(dladdr(reinterpret_cast<void*>(cosine), &maths), 0);
  const std::filesystem::path file =
      std::filesystem::read_symlink("/proc/self/exe").parent_path() / "módulo.so";
  // An earlier run that stopped halfway may have left its copy, and copy_file fails if the target
  // exists.
  std::filesystem::remove(file);
  std::filesystem::copy_file(std::filesystem::canonical(maths.dli_fname), file);

  DynamicLibrary module("módulo");
  ASSERT_TRUE(module.loaded()) << module.error();
  const auto square_root = reinterpret_cast<double (*)(double)>(module.find("sqrt"));
  ASSERT_NE(square_root, nullptr);
  EXPECT_EQ(square_root(49), 7);
  EXPECT_EQ(module.find("no_such_function"), nullptr);
  EXPECT_TRUE(module.loaded());

  module = DynamicLibrary();
  EXPECT_FALSE(module.loaded());
  std::filesystem::remove(file);
}

}  // namespace
}  // namespace h264out
