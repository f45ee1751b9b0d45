# Fails if the object files of two processor levels define the same symbol: the linker would keep one of the two,
# and a processor might then meet instructions that it lacks.
#   cmake -DNM=... -DOBJECTS=FILE -P check_levels.cmake
cmake_minimum_required(VERSION 3.25)
include(${OBJECTS})

set(known "")
foreach(level ${levels})
  execute_process(COMMAND ${NM} -P -g --defined-only ${objects_${level}} OUTPUT_VARIABLE lines
                  COMMAND_ERROR_IS_FATAL ANY)
  # Functions and data; weak data (V, u) holds no instructions, and is the same everywhere. With link-time optimisation,
  # nm shows it as functions (W): tables in headers that several levels include must not be `inline`.
  string(REGEX MATCHALL "[^ \n]+ [TWDRB] " symbols "${lines}")
  list(REMOVE_DUPLICATES symbols)
  foreach(symbol ${symbols})
    if(symbol IN_LIST known)
      message(SEND_ERROR "Code for level \"${level}\" and a lower one both define ${symbol}")
    endif()
  endforeach()
  list(APPEND known ${symbols})
endforeach()
