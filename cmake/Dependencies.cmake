# Every library that we call, as an imported target. `cmake/install-dependencies` puts them on the machine.

set(DEPENDENCIES_FOLDER ${CMAKE_SOURCE_DIR}/.deps)
if(NOT EXISTS ${DEPENDENCIES_FOLDER}/webgpu.done)
  message(FATAL_ERROR "Libraries are missing: run cmake/install-dependencies first (./play and ./check do).")
endif()
list(PREPEND CMAKE_PREFIX_PATH ${DEPENDENCIES_FOLDER}/sdl3)

find_package(Threads REQUIRED)
find_package(SDL3 3.2 REQUIRED CONFIG)
find_package(fmt REQUIRED)
find_package(absl REQUIRED)
find_package(pugixml REQUIRED)
find_package(PNG REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Freetype REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(CURL 7.85 REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

find_package(PkgConfig REQUIRED)
function(import_package target module)
  string(MAKE_C_IDENTIFIER ${target} prefix)
  pkg_check_modules(${prefix} REQUIRED IMPORTED_TARGET ${module})
  add_library(${target} INTERFACE IMPORTED GLOBAL)
  target_link_libraries(${target} INTERFACE PkgConfig::${prefix})
endfunction()
import_package(xxhash::xxhash libxxhash)
import_package(sqlite::sqlite sqlite3)
import_package(zstd::zstd libzstd)
import_package(cryptopp::cryptopp libcrypto++)
import_package(dbus::dbus dbus-1)

add_library(toml11::toml11 INTERFACE IMPORTED GLOBAL)
if(EXISTS ${DEPENDENCIES_FOLDER}/toml11)
  target_include_directories(toml11::toml11 SYSTEM INTERFACE ${DEPENDENCIES_FOLDER}/toml11/include)
endif()

add_library(webgpu::webgpu SHARED IMPORTED GLOBAL)
set_target_properties(webgpu::webgpu PROPERTIES
  IMPORTED_LOCATION ${DEPENDENCIES_FOLDER}/webgpu/libwebgpu_wrapper.so
  IMPORTED_NO_SONAME TRUE
  INTERFACE_INCLUDE_DIRECTORIES ${DEPENDENCIES_FOLDER}/webgpu/include
  INTERFACE_SYSTEM_INCLUDE_DIRECTORIES ${DEPENDENCIES_FOLDER}/webgpu/include)

set(IMGUI ${DEPENDENCIES_FOLDER}/imgui)
add_library(imgui STATIC
  ${IMGUI}/imgui.cpp ${IMGUI}/imgui_draw.cpp ${IMGUI}/imgui_tables.cpp ${IMGUI}/imgui_widgets.cpp
  ${IMGUI}/misc/freetype/imgui_freetype.cpp)
target_include_directories(imgui SYSTEM PUBLIC ${IMGUI})
target_compile_definitions(imgui PUBLIC IMGUI_ENABLE_FREETYPE)
target_link_libraries(imgui PUBLIC Freetype::Freetype)
add_library(imgui::imgui ALIAS imgui)
