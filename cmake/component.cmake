# How every folder of code becomes a library, a program and a test binary.
#
#   add_component(json LINKS ...)                 the folder's *.cpp as static library `json`
#   add_program(cuecaster LINKS cuecaster_engine) main.cpp as build/<preset>/bin/cuecaster
#   add_shared_library(wirenames EXPORTS ...)     the folder's *.cpp as build/<preset>/lib/libwirenames.so
#   add_component_tests(json LINKS ...)           tests/*.cpp as build/<preset>/tests/json_tests, known to ctest
#   add_folders()                                 every folder below this one that has a CMakeLists.txt
#   find_library_package(GLIB glib-2.0 libglib2.0-dev)   the target PkgConfig::GLIB, or a failure that names the package
#
# SPARE, wherever it is taken: for code without Asio, which does without the precompiled headers.
# What is made below platform/ is a stand-in, installed only by `cmake --install ... --component stand-ins`.
# Headers are included from the top: "json/json.h" for what lies in shared/, "cuecaster/model/x.h" for the rest.

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)

function(need_package found package)
  if(NOT ${found})
    message(FATAL_ERROR "${CMAKE_CURRENT_SOURCE_DIR} needs the Debian package ${package}.")
  endif()
endfunction()

# `modules` may be a list.
function(find_library_package name modules package)
  if(NOT TARGET PkgConfig::${name})
    pkg_check_modules(${name} QUIET IMPORTED_TARGET GLOBAL ${modules})
    need_package(${name}_FOUND ${package})
  endif()
endfunction()

# A program of the build machine, such as a generator.
function(find_tool_package variable program package)
  find_program(${variable} ${program})
  need_package(${variable} ${package})
endfunction()

find_package(fmt QUIET)
need_package(fmt_FOUND libfmt-dev)
find_package(Boost 1.81 QUIET)
need_package(Boost_FOUND libboost1.81-dev)
if(BUILD_TESTING)
  find_package(GTest QUIET)
  need_package(GTest_FOUND "libgtest-dev and libgmock-dev")
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # Checkouts beside each other share their results, precompiled headers included.
  cmake_path(GET CMAKE_SOURCE_DIR PARENT_PATH beside)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
    CCACHE_BASEDIR=${beside} CCACHE_NOHASHDIR=1 CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
find_program(MOLD mold)
if(CMAKE_CROSSCOMPILING)
  # The linker would look for our libraries' own libraries in the sysroot only.
  add_link_options(-Wl,-rpath-link,${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
elseif(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Debian's usual protections. The checked string functions would hide from the address sanitizer.
add_compile_options(-fstack-protector-strong -fno-semantic-interposition)
if(NOT CMAKE_CXX_FLAGS MATCHES "-fsanitize")
  add_compile_definitions(_FORTIFY_SOURCE=2)
endif()
# Only those libraries are loaded whose functions are really called.
add_link_options(-Wl,-z,relro,-z,now,--as-needed,--gc-sections)

add_library(fmt_code STATIC ${CMAKE_CURRENT_LIST_DIR}/fmt.cpp)
target_compile_options(fmt_code PRIVATE -ffunction-sections)

add_library(house INTERFACE)
target_include_directories(house INTERFACE ${CMAKE_SOURCE_DIR}/shared ${CMAKE_SOURCE_DIR})
target_compile_options(house INTERFACE -Wall -Wextra -Wno-missing-field-initializers -Werror
  $<$<COMPILE_LANGUAGE:CXX>:-Wno-mismatched-new-delete>)  # GCC 12's false alarm about Asio's coroutine frames
# Asio and Beast are compiled once, in audio_common and http.
target_compile_definitions(house INTERFACE
  BOOST_ASIO_SEPARATE_COMPILATION BOOST_BEAST_SEPARATE_COMPILATION BOOST_ASIO_NO_DEPRECATED)
target_link_libraries(house INTERFACE fmt_code Threads::Threads Boost::headers)

# Foreign headers that nearly every source needs; own headers stay out, so that a change to one rebuilds its users only.
file(WRITE ${CMAKE_BINARY_DIR}/precompiled.cpp "")
add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
target_link_libraries(precompiled PRIVATE house)
target_precompile_headers(precompiled PRIVATE ${CMAKE_SOURCE_DIR}/cmake/precompiled.h)

# What a site needs, without tests and benchmarks.
add_custom_target(programs)

# However deep, in the order of their names. Only one folder of a tree calls it.
function(add_folders)
  file(GLOB_RECURSE lists RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS */CMakeLists.txt)
  list(SORT lists)
  foreach(list ${lists})
    cmake_path(GET list PARENT_PATH folder)
    add_subdirectory(${folder})
  endforeach()
endfunction()

function(folder_sources variable)
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  set(${variable} ${sources} PARENT_SCOPE)
endfunction()

# The last words of an install() in this folder.
function(install_component variable)
  set(${variable} "" PARENT_SCOPE)
  cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE folder)
  if(folder MATCHES "^platform/")
    set(${variable} COMPONENT stand-ins EXCLUDE_FROM_ALL PARENT_SCOPE)
  endif()
endfunction()

# SOURCES: further ones, such as generated code.
function(add_component name)
  cmake_parse_arguments(ARG "SPARE" "" "LINKS;SOURCES" ${ARGN})
  folder_sources(sources)
  if(NOT sources AND NOT ARG_SOURCES)  # headers only
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE house ${ARG_LINKS})
    return()
  endif()
  add_library(${name} STATIC ${sources} ${ARG_SOURCES})
  target_link_libraries(${name} PUBLIC house ${ARG_LINKS})
  if(NOT ARG_SPARE)
    target_precompile_headers(${name} REUSE_FROM precompiled)
  endif()
endfunction()

function(add_program name)
  cmake_parse_arguments(ARG "SPARE" "" "LINKS" ${ARGN})
  add_executable(${name} main.cpp)
  target_link_libraries(${name} PRIVATE house ${ARG_LINKS})
  if(NOT ARG_SPARE)
    target_precompile_headers(${name} REUSE_FROM precompiled)
  endif()
  install_component(component)
  install(TARGETS ${name} ${component})
  add_dependencies(programs ${name})
endfunction()

# A library or plug-in: the target `name`, and its code as `name_code` for its own tests and benchmarks.
#   EXPORTS      the C names that it shows, which need no mark in the source; nothing else is visible
#   FILE         its name, if that is not lib<name>.so
#   VERSION      0 makes lib<name>.so.0, and 0.0 lib<name>.so.0.0 with the link .so.0
#   FOLDER       where it is built, below build/<preset>/lib
#   DESTINATION  where it is installed, if not in the architecture's folder of libraries; NONE: nowhere
#   HEADERS      its public C headers, installed into include/<name>; users find them by their bare names too
#   LINKS        what it needs; SHOWS: what its headers need, and so its users too
#   SOURCES      further ones, such as generated code
function(add_shared_library name)
  cmake_parse_arguments(ARG "" "FILE;VERSION;FOLDER;DESTINATION" "EXPORTS;HEADERS;LINKS;SHOWS;SOURCES" ${ARGN})
  folder_sources(sources)
  add_library(${name}_code STATIC ${sources} ${ARG_SOURCES})
  target_link_libraries(${name}_code PUBLIC house ${ARG_LINKS} ${ARG_SHOWS})

  list(JOIN ARG_EXPORTS "; " exports)
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${name}.exports)
  file(CONFIGURE OUTPUT ${script} CONTENT "{ global: ${exports}; local: *; };\n")
  file(CONFIGURE OUTPUT ${name}_empty.c CONTENT "")
  add_library(${name} SHARED ${CMAKE_CURRENT_BINARY_DIR}/${name}_empty.c)
  target_link_libraries(${name} PRIVATE $<LINK_LIBRARY:WHOLE_ARCHIVE,${name}_code> PUBLIC ${ARG_SHOWS})
  target_link_options(${name} PRIVATE -Wl,--version-script=${script},--no-undefined-version,-z,defs,-Bsymbolic)
  set_target_properties(${name} PROPERTIES
    LINK_DEPENDS ${script} LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${ARG_FOLDER})
  if(ARG_FILE)
    set_target_properties(${name} PROPERTIES PREFIX "" SUFFIX "" OUTPUT_NAME ${ARG_FILE})
  endif()
  if(DEFINED ARG_VERSION)
    string(REGEX MATCH "^[0-9]+" major ${ARG_VERSION})
    set_target_properties(${name} PROPERTIES VERSION ${ARG_VERSION} SOVERSION ${major})
  endif()
  add_dependencies(programs ${name})

  install_component(component)
  if(NOT ARG_DESTINATION)
    set(ARG_DESTINATION ${CMAKE_INSTALL_LIBDIR})
  endif()
  if(NOT ARG_DESTINATION STREQUAL NONE)
    install(TARGETS ${name} LIBRARY DESTINATION ${ARG_DESTINATION} ${component})
  endif()
  if(ARG_HEADERS)
    target_include_directories(${name} INTERFACE ${CMAKE_CURRENT_SOURCE_DIR})
    target_include_directories(${name}_code PUBLIC ${CMAKE_CURRENT_SOURCE_DIR})
    install(FILES ${ARG_HEADERS} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/${name} ${component})
  endif()
endfunction()

# A shared library's tests get its code, hidden names included.
# NAMESPACES: they mount or change their root, in a user namespace that they make unless they are root.
function(add_component_tests name)
  if(NOT BUILD_TESTING)
    return()
  endif()
  cmake_parse_arguments(ARG "SPARE;NAMESPACES" "" "LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS tests/*.cpp)
  if(NOT sources)
    return()
  endif()
  set(tested ${name})
  if(TARGET ${name}_code)
    set(tested ${name}_code)
    set(ARG_SPARE TRUE)
  endif()
  add_executable(${name}_tests ${sources})
  target_link_libraries(${name}_tests PRIVATE ${tested} ${ARG_LINKS} GTest::gtest_main GTest::gmock)
  set_target_properties(${name}_tests PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  if(NOT ARG_SPARE)
    target_precompile_headers(${name}_tests REUSE_FROM precompiled)
  endif()
  if(ARG_NAMESPACES AND CMAKE_CROSSCOMPILING_EMULATOR)
    # The emulator has a second thread, so the kernel would refuse them.
    set_property(TARGET ${name}_tests
      PROPERTY CROSSCOMPILING_EMULATOR unshare --map-root-user --mount ${CMAKE_CROSSCOMPILING_EMULATOR})
  endif()
  add_test(NAME ${name} COMMAND ${name}_tests)
endfunction()
