# Programs that play a translated game, each in a folder that is laid out like an installation.

# For code that does the guest's arithmetic. GCC's vectoriser fuses neighbouring a*b-c and d*e+f in spite of
# -ffp-contract=off, and packs registers into vectors before it stores them, which costs a tenth of the time.
add_library(guest_arithmetic INTERFACE)
target_compile_options(guest_arithmetic INTERFACE -fno-tree-vectorize)

# game_program(<target> <folder> <source or object>...): the host around a translated game, with what it looks for
# beside itself.
function(game_program target folder)
  add_executable(${target} ${ARGN})
  target_link_libraries(${target} PRIVATE project_options guest_arithmetic runtime_start)
  # Crash reports name functions of the program itself.
  target_link_options(${target} PRIVATE -rdynamic)
  set_target_properties(${target} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${folder})
  add_custom_command(TARGET ${target} POST_BUILD
    COMMAND ${CMAKE_COMMAND} -E copy_directory ${PROJECT_SOURCE_DIR}/runtime/assets/wii ${folder}/wii_bootstrap
    COMMAND ${CMAKE_COMMAND} -E copy_if_different
      ${PROJECT_SOURCE_DIR}/runtime/assets/icon.png ${CMAKE_BINARY_DIR}/runtime/assets/dsp/dsp_coef.bin ${folder})
endfunction()
set(GAME_MAIN ${CMAKE_SOURCE_DIR}/runtime/src/start/main.cpp)

# A recompiler puts hundreds of functions into a file, and each memory access is inlined: such a file takes the
# compiler up to 2 GB. One for each core could end the build, or the desktop.
cmake_host_system_information(RESULT megabytes QUERY AVAILABLE_PHYSICAL_MEMORY)
math(EXPR compilers "${megabytes} / 2048")
if(compilers LESS 1)
  set(compilers 1)
endif()
set_property(GLOBAL APPEND PROPERTY JOB_POOLS large_files=${compilers})

# recompiled_game(<target> <sources> <folder>): the program for a recompiler's output.
function(recompiled_game target sources folder)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS ${sources}/*.cpp)
  if(NOT files)
    message(FATAL_ERROR "There are no .cpp files in \"${sources}\", which should hold a recompiler's output.")
  endif()
  game_program(${target} ${folder} ${GAME_MAIN} ${files})
  target_include_directories(${target} PRIVATE ${sources})
  # A generator's habits are not ours to warn of.
  target_compile_options(${target} PRIVATE -w)
  set_target_properties(${target} PROPERTIES OUTPUT_NAME oxbarrow JOB_POOL_COMPILE large_files)
endfunction()
