# Makes the symbols by which a game's translated code reaches its library functions.
#
# drifmoor_library(<name> SOURCES <file>... LIBRARIES <target>...): the target drifmoor_<name> from
# this folder's sources and its functions.txt, whose rows have one of three forms:
#
#   func_801AA58C  OSResumeThread_HLE_801aa58c
#       The entry jumps to a function that this folder's sources define and its functions.h declares.
#       Arguments stay where they are, so any parameter list will do.
#   func_80172824  GX__SetZMode_80172824  GXSetZMode(uuu)
#       Makes the function too: it passes integers (u) and floats (f) on to the named one, each as
#       that one's own parameter type wants it (drifmoor/plain_call.h).
#   func_8016b49c  stops  __GX__DefaultTexRegionCallback
#       Nothing serves this function: a call ends the game with its name and address. Makes the entry
#       and gx_stub_8016b49c.
#
# Each entry also has its name with the address in capitals, as a recompiler writes it.
#
# Code that calls the entries includes "drifmoor/<name>/entries.h", which declares every one of them.

set(DRIFMOOR_GENERATED ${CMAKE_BINARY_DIR}/bindings)

function(drifmoor_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LIBRARIES")
  set(table ${CMAKE_CURRENT_SOURCE_DIR}/functions.txt)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${table})
  set(identifier "[A-Za-z0-9_]+")
  set(entry "func_[0-9A-Fa-f]+")

  set(declarations "")
  set(jumps "")
  set(calls "")
  file(STRINGS ${table} rows REGEX "^[^#]")
  foreach(row IN LISTS rows)
    if(row MATCHES "^(${entry}) +stops +(${identifier})$")
      set(function ${CMAKE_MATCH_2})
      string(REPLACE func_ "" address ${CMAKE_MATCH_1})
      string(APPEND declarations "void func_${address}();\nvoid gx_stub_${address}();\n")
      string(APPEND jumps
        "STOP func_${address}, gx_stub_${address}, 0x${address}, \"${function}_${address}\"\n")
    elseif(row MATCHES "^(${entry}) +(${identifier}) +(${identifier})\\(([uf]*)\\)$")
      set(function ${CMAKE_MATCH_1})
      set(body ${CMAKE_MATCH_2})
      set(target ${CMAKE_MATCH_3})
      string(APPEND jumps "ENTRY ${function}, ${body}\n")
      string(REGEX MATCHALL "[uf]" kinds "${CMAKE_MATCH_4}")
      set(parameters "")
      set(arguments ${target})
      foreach(kind IN LISTS kinds)
        list(LENGTH parameters position)
        string(REPLACE u u32 type ${kind})
        string(REPLACE f f32 type ${type})
        list(APPEND parameters "${type} p${position}")
        list(APPEND arguments p${position})
      endforeach()
      list(JOIN parameters ", " parameters)
      list(JOIN arguments ", " arguments)
      string(APPEND declarations "void ${body}(${parameters});\ndecltype(${body}) ${function};\n")
      string(APPEND calls "void ${body}(${parameters}) { PlainCall(${arguments}); }\n")
    elseif(row MATCHES "^(${entry}) +(${identifier})$")
      string(APPEND declarations "decltype(${CMAKE_MATCH_2}) ${CMAKE_MATCH_1};\n")
      string(APPEND jumps "ENTRY ${CMAKE_MATCH_1}, ${CMAKE_MATCH_2}\n")
    else()
      message(FATAL_ERROR "${table}: no such form of row: ${row}")
    endif()
    string(REGEX MATCH "[0-9A-Fa-f]+ " address ${row})
    string(TOUPPER ${address} capitals)
    if(NOT address STREQUAL capitals)
      string(APPEND jumps "CAPITALS func_${capitals}, func_${address}\n")
    endif()
  endforeach()

  set(folder ${DRIFMOOR_GENERATED}/drifmoor/${name})
  file(CONFIGURE OUTPUT ${folder}/entries.h @ONLY CONTENT
"#pragma once
#include \"drifmoor/${name}/functions.h\"
extern \"C\" {
@declarations@}
")
  file(CONFIGURE OUTPUT ${folder}/calls.cpp @ONLY CONTENT
"#include \"drifmoor/${name}/entries.h\"
#include \"drifmoor/plain_call.h\"
extern \"C\" {
@calls@}
")
  file(CONFIGURE OUTPUT ${folder}/entries.S @ONLY CONTENT
"#include \"drifmoor/entries.inc\"
@jumps@")

  add_library(drifmoor_${name} STATIC ${arg_SOURCES} ${folder}/entries.S ${folder}/calls.cpp)
  target_include_directories(drifmoor_${name} PUBLIC ${DRIFMOOR_GENERATED})
  target_link_libraries(drifmoor_${name} PRIVATE project_options ${arg_LIBRARIES})
endfunction()
