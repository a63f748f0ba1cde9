# The few verbs that the rooms' build files use.

# add_rooms(<folder>...): enters the build files of several folders.
function(add_rooms)
  foreach(room IN LISTS ARGN)
    add_subdirectory(${room})
  endforeach()
endfunction()

# project_test(<name> SOURCES <file>... LIBRARIES <target>...): a GoogleTest program, run by CTest.
function(project_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LIBRARIES")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE project_options ${arg_LIBRARIES} GTest::gtest_main)
  # Fault reports name functions of the program itself.
  target_link_options(${name} PRIVATE -rdynamic)
  add_test(NAME ${name} COMMAND ${name})
  # A player's settings and saves are no test's business.
  set_tests_properties(${name} PROPERTIES TIMEOUT 300
    ENVIRONMENT "OXBARROW_AUTOMATED_PROBE=1;XDG_DATA_HOME=${CMAKE_CURRENT_BINARY_DIR}/${name}.data")
endfunction()

# project_bench(<name> SOURCES <file>... LIBRARIES <target>...): a Google Benchmark program.
function(project_bench name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LIBRARIES")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE project_options ${arg_LIBRARIES} benchmark::benchmark_main)
endfunction()
