# How every target of ours is compiled: language, warnings, processor level, include roots.

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE RelWithDebInfo CACHE STRING "" FORCE)
endif()
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

option(UNDEFINED_CHECKS "Stop at the first undefined behaviour (UBSan)" OFF)

add_library(project_options INTERFACE)
target_include_directories(project_options INTERFACE
  ${CMAKE_SOURCE_DIR}
  ${CMAKE_SOURCE_DIR}/runtime/include
  ${CMAKE_SOURCE_DIR}/runtime/src
  ${CMAKE_SOURCE_DIR}/ochre/include)
# Guest arithmetic must round after every step, so the compiler may never fuse a*b+c.
target_compile_options(project_options INTERFACE
  -march=x86-64-v3 -ffp-contract=off -fno-strict-aliasing
  $<$<COMPILE_LANGUAGE:CXX>:-Wall -Wextra -Wno-missing-field-initializers>
  # What the optimiser suspects differs from one compiler release to the next, and each time it was wrong.
  $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread
    -Wno-restrict -Wno-maybe-uninitialized>)
if(UNDEFINED_CHECKS)
  target_compile_options(project_options INTERFACE -fsanitize=undefined -fno-sanitize-recover=all)
  target_link_options(project_options INTERFACE -fsanitize=undefined)
endif()
