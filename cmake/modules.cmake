# How the folders below src/ become targets. A new file needs no entry anywhere:
#   src/<module>/**/*.cpp        the static library module_<module>
#   src/<module>/**/*_level.cpp  compiled once per processor level, with H264OUT_LEVEL naming the
#                                level's namespace; linking the library fails where two levels
#                                define the same symbol
#   tests/<module>/*.cpp, *.c    the GoogleTest program <module>_tests, if H264OUT_TESTS is on
#   tests/<module>/modules/*.c   each a shared object that those tests load
#   bench/<module>/*.cpp         the Google Benchmark program <module>_bench; *_level.cpp as in src/

set(H264OUT_LEVELS plain sse2 ssse3 sse41 avx avx2)
set(H264OUT_FLAGS_plain -O2 -fno-tree-vectorize -fno-tree-slp-vectorize)
set(H264OUT_FLAGS_sse2 -O3 -msse2)
set(H264OUT_FLAGS_ssse3 -O3 -mssse3)
set(H264OUT_FLAGS_sse41 -O3 -msse4.1)
set(H264OUT_FLAGS_avx -O3 -mavx)
set(H264OUT_FLAGS_avx2 -O3 -mavx2)
# A short loop across two cache lines takes a third longer, so its speed would depend on what is linked before it.
set(H264OUT_FLAGS_all_levels -falign-functions=64 -falign-loops=32)

set(H264OUT_LOWER_MODULES "")

# Adds the modules of one layer. They can include those of earlier layers, but not each other.
function(h264out_layer)
  foreach(module ${ARGN})
    h264out_module(${module})
  endforeach()
  foreach(module ${ARGN})
    list(APPEND H264OUT_LOWER_MODULES module_${module})
  endforeach()
  set(H264OUT_LOWER_MODULES ${H264OUT_LOWER_MODULES} PARENT_SCOPE)
endfunction()

# Adds the sources to the target once for each processor level.
function(h264out_per_level target sources includes libraries)
  if(NOT sources)
    return()
  endif()
  foreach(level ${H264OUT_LEVELS})
    add_library(${target}_${level} OBJECT ${sources})
    target_include_directories(${target}_${level} PRIVATE ${includes})
    target_link_libraries(${target}_${level} PRIVATE ${libraries})
    target_compile_definitions(${target}_${level} PRIVATE H264OUT_LEVEL=${level} H264OUT_LEVEL_${level}=1)
    target_compile_options(${target}_${level} PRIVATE ${H264OUT_FLAGS_${level}} ${H264OUT_FLAGS_all_levels})
    target_sources(${target} PRIVATE $<TARGET_OBJECTS:${target}_${level}>)
  endforeach()
endfunction()

# Adds a module with its tests and benchmarks.
function(h264out_module module)
  set(dir ${PROJECT_SOURCE_DIR}/src/${module})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${dir}/*.cpp)
  set(level_sources ${sources})
  list(FILTER level_sources INCLUDE REGEX "_level\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_level\\.cpp$")

  # The include path of a module holds a link to itself and those of the layers below,
  # so an include of a higher layer does not compile.
  set(view ${PROJECT_BINARY_DIR}/modules/${module})
  file(MAKE_DIRECTORY ${view})
  file(CREATE_LINK ${dir} ${view}/${module} SYMBOLIC)
  set(includes ${view} ${PROJECT_SOURCE_DIR}/include)

  if(sources OR level_sources)
    add_library(module_${module} STATIC ${sources})
    set(kind PUBLIC)
    h264out_per_level(module_${module} "${level_sources}" "${includes}" "${H264OUT_LOWER_MODULES}")
    if(level_sources)
      set_property(GLOBAL APPEND PROPERTY H264OUT_MODULES_WITH_LEVELS module_${module})
    endif()
    set_target_properties(module_${module} PROPERTIES LINKER_LANGUAGE CXX)
  else()
    add_library(module_${module} INTERFACE)
    set(kind INTERFACE)
  endif()
  target_include_directories(module_${module} ${kind} ${includes})
  target_link_libraries(module_${module} ${kind} ${H264OUT_LOWER_MODULES} Threads::Threads ${CMAKE_DL_LIBS})

  file(GLOB tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${module}/*.c ${PROJECT_SOURCE_DIR}/tests/${module}/*.cpp)
  if(tests AND H264OUT_TESTS)
    add_executable(${module}_tests ${tests})
    target_link_libraries(${module}_tests PRIVATE module_${module} GTest::gtest GTest::gtest_main)
    target_include_directories(${module}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_compile_definitions(${module}_tests PRIVATE TEST_DATA_DIR="${PROJECT_SOURCE_DIR}/tests/${module}")
    gtest_discover_tests(${module}_tests TEST_PREFIX "${module}/" DISCOVERY_MODE PRE_TEST
                         DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300 LABELS ${module})
    # Shared objects for the library to load, beside the tests.
    file(GLOB plugins CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${module}/modules/*.c)
    foreach(plugin ${plugins})
      cmake_path(GET plugin STEM name)
      add_library(${name} MODULE ${plugin})
      set_target_properties(${name} PROPERTIES PREFIX "")
      target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/include)
      add_dependencies(${module}_tests ${name})
    endforeach()
  endif()

  file(GLOB benches CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/bench/${module}/*.cpp)
  if(benches AND H264OUT_BENCH)
    find_package(benchmark REQUIRED)
    set(level_benches ${benches})
    list(FILTER level_benches INCLUDE REGEX "_level\\.cpp$")
    list(FILTER benches EXCLUDE REGEX "_level\\.cpp$")
    add_executable(${module}_bench ${benches})
    h264out_per_level(${module}_bench "${level_benches}" "" "module_${module}")
    target_include_directories(${module}_bench PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_link_libraries(${module}_bench PRIVATE module_${module} benchmark::benchmark benchmark::benchmark_main)
  endif()
endfunction()

# Tells the target the project's version as the library gives it out: 01.02.03.000.
function(h264out_version target)
  set(version "0${PROJECT_VERSION_MAJOR}.0${PROJECT_VERSION_MINOR}.0${PROJECT_VERSION_PATCH}")
  string(REGEX REPLACE "0([0-9][0-9])" "\\1" version ${version})
  target_compile_definitions(${target} PUBLIC H264OUT_VERSION="${version}.000")
endfunction()

# Lists the object files of every processor level, for cmake/check_levels.cmake.
function(h264out_list_level_objects file)
  get_property(modules GLOBAL PROPERTY H264OUT_MODULES_WITH_LEVELS)
  set(lists "")
  foreach(level ${H264OUT_LEVELS})
    list(TRANSFORM modules REPLACE "(.+)" "$<TARGET_OBJECTS:\\1_${level}>" OUTPUT_VARIABLE objects)
    string(APPEND lists "set(objects_${level} \"${objects}\")\n")
  endforeach()
  file(GENERATE OUTPUT ${file} CONTENT "set(levels ${H264OUT_LEVELS})\n${lists}")
endfunction()

# Links all modules to the one shared library. Only the exported functions are visible in it.
function(h264out_library)
  set(map ${PROJECT_SOURCE_DIR}/cmake/exports.map)
  set(level_objects ${PROJECT_BINARY_DIR}/level_objects.cmake)
  h264out_list_level_objects(${level_objects})
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/empty.cpp CONTENT "")  # unlike WRITE, it leaves an equal file alone
  add_library(h264out SHARED ${PROJECT_BINARY_DIR}/empty.cpp)
  add_library(h264out::h264out ALIAS h264out)
  add_custom_command(TARGET h264out PRE_LINK VERBATIM
                     COMMAND ${CMAKE_COMMAND} -DNM=${CMAKE_NM} -DOBJECTS=${level_objects}
                             -P ${PROJECT_SOURCE_DIR}/cmake/check_levels.cmake)
  target_link_libraries(h264out PRIVATE $<LINK_LIBRARY:WHOLE_ARCHIVE,module_api>)
  target_include_directories(h264out INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>)
  target_link_options(h264out PRIVATE -Wl,--version-script=${map})
  set_target_properties(h264out PROPERTIES LINK_DEPENDS ${map} VERSION ${PROJECT_VERSION}
                        SOVERSION ${PROJECT_VERSION_MAJOR})
endfunction()

# Builds the example host, which gets the public headers and the shared library, as any other host does.
function(h264out_host)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/host/*.cpp)
  add_executable(h264enc ${sources})
  target_link_libraries(h264enc PRIVATE h264out)
endfunction()

# Builds the program that draws clips for tests and measurements.
function(h264out_clips)
  add_executable(make_clip EXCLUDE_FROM_ALL ${PROJECT_SOURCE_DIR}/tests/stream/make_clip/make_clip.cpp)
endfunction()

# Tests what a host gets: the headers, the exported symbols, the example, h264enc, and an installed copy of them.
function(h264out_interface_tests)
  set(tests ${PROJECT_SOURCE_DIR}/tests)
  add_test(NAME include/exports COMMAND ${tests}/include/exports.sh $<TARGET_FILE:h264out>)
  add_test(NAME include/standards COMMAND ${tests}/include/standards.sh ${CMAKE_C_COMPILER} ${CMAKE_CXX_COMPILER})
  add_test(NAME host/command_line COMMAND ${tests}/host/command_line.sh $<TARGET_FILE:h264enc>)
  set_tests_properties(host/command_line PROPERTIES TIMEOUT 300)

  # The example in plain C. Its stream must have as many frames as it has put in.
  add_executable(encode_frames ${PROJECT_SOURCE_DIR}/examples/encode_frames.c)
  target_link_libraries(encode_frames PRIVATE h264out)
  target_compile_options(encode_frames PRIVATE -Wpedantic -Wconversion)
  add_test(NAME examples/encode_frames
           COMMAND bash -c "'$<TARGET_FILE:encode_frames>' example.264 >example.txt && \
                            ffprobe -v error -count_frames -show_entries stream=nb_read_frames \
                            -of default=noprint_wrappers=1 example.264")
  set_tests_properties(examples/encode_frames PROPERTIES PASS_REGULAR_EXPRESSION "^nb_read_frames=100\n$")

  if(H264OUT_INSTALL AND NOT H264OUT_SANITIZE)
    add_test(NAME install/both_ways COMMAND ${tests}/install/both_ways.sh ${PROJECT_BINARY_DIR})
  endif()
endfunction()

# Tests whole streams, which h264enc codes from clips that make_clip draws.
function(h264out_stream_tests)
  file(GLOB tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/stream/*.cpp)
  add_executable(stream_tests ${tests})
  target_link_libraries(stream_tests PRIVATE h264out GTest::gtest GTest::gtest_main)
  target_include_directories(stream_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  # In quotes, as a part of shell commands.
  target_compile_definitions(stream_tests PRIVATE H264ENC="'$<TARGET_FILE:h264enc>'"
                                                  MAKE_CLIP="'$<TARGET_FILE:make_clip>'")
  add_dependencies(stream_tests h264enc make_clip)
  gtest_discover_tests(stream_tests TEST_PREFIX "stream/" NO_PRETTY_VALUES DISCOVERY_MODE PRE_TEST
                       DISCOVERY_TIMEOUT 60 PROPERTIES LABELS stream)
endfunction()

# Lets these test programs read whole streams down to their macroblocks.
function(h264out_stream_reader)
  set(dir ${PROJECT_SOURCE_DIR}/tests)
  add_library(stream_reader STATIC ${dir}/stream/reader/parsed_stream.cpp ${dir}/bitstream/header_parser.cpp
                                   ${dir}/bitstream/slice_parser.cpp)
  target_include_directories(stream_reader PUBLIC ${dir})
  target_link_libraries(stream_reader PUBLIC module_bitstream)
  foreach(program ${ARGN})
    target_link_libraries(${program} PRIVATE stream_reader)
  endforeach()
endfunction()

# Gives these test programs random streams, with everything that other encoders write.
function(h264out_random_streams)
  set(dir ${PROJECT_SOURCE_DIR}/tests)
  add_library(random_streams STATIC ${dir}/bitstream/random_slice.cpp ${dir}/bitstream/random_stream.cpp)
  target_include_directories(random_streams PUBLIC ${dir})
  target_link_libraries(random_streams PUBLIC module_bitstream)
  foreach(program ${ARGN})
    target_link_libraries(${program} PRIVATE random_streams)
  endforeach()
endfunction()
