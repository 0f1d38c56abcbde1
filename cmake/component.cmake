# How every folder of code becomes a library, a program and a test binary.
#
#   add_component(json LINKS fmt::fmt)            the folder's *.cpp as static library `json`
#   add_program(cuecaster LINKS cuecaster_engine) main.cpp as build/<preset>/bin/cuecaster
#   add_component_tests(json LINKS ...)           tests/*.cpp as GoogleTest binary `json_tests`, known to ctest
#
# Headers are included from the top: "json/json.h" for what lies in shared/, "cuecaster/model/x.h" for the rest.

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(Boost 1.81 REQUIRED)
find_package(PkgConfig REQUIRED)
if(BUILD_TESTING)
  find_package(GTest REQUIRED)
  include(GoogleTest)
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
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

add_library(house INTERFACE)
target_include_directories(house INTERFACE ${CMAKE_SOURCE_DIR}/shared ${CMAKE_SOURCE_DIR})
target_compile_options(house INTERFACE -Wall -Wextra -Wno-missing-field-initializers -Werror
  $<$<COMPILE_LANGUAGE:CXX>:-Wno-mismatched-new-delete>)  # GCC 12's false alarm about Asio's coroutine frames
# Asio and Beast are compiled once, in audio_common and http.
target_compile_definitions(house INTERFACE
  BOOST_ASIO_SEPARATE_COMPILATION BOOST_BEAST_SEPARATE_COMPILATION BOOST_ASIO_NO_DEPRECATED)
target_link_libraries(house INTERFACE fmt::fmt Threads::Threads Boost::headers)

# Foreign headers that nearly every source needs; own headers stay out, so that a change to one rebuilds its users only.
file(WRITE ${CMAKE_BINARY_DIR}/precompiled.cpp "")
add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
target_link_libraries(precompiled PRIVATE house)
target_precompile_headers(precompiled PRIVATE ${CMAKE_SOURCE_DIR}/cmake/precompiled.h)

# SPARE: a library that needs no Asio, or is loaded by foreign programs, does without the precompiled headers.
function(add_component name)
  cmake_parse_arguments(ARG "SPARE" "" "LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  if(NOT sources)  # headers only
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE house ${ARG_LINKS})
    return()
  endif()
  add_library(${name} STATIC ${sources})
  target_link_libraries(${name} PUBLIC house ${ARG_LINKS})
  if(NOT ARG_SPARE)
    target_precompile_headers(${name} REUSE_FROM precompiled)
  endif()
endfunction()

# What a site needs, without tests and benchmarks.
add_custom_target(programs)

function(add_program name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  add_executable(${name} main.cpp)
  target_link_libraries(${name} PRIVATE house ${ARG_LINKS})
  target_precompile_headers(${name} REUSE_FROM precompiled)
  install(TARGETS ${name})
  add_dependencies(programs ${name})
endfunction()

function(add_component_tests name)
  if(NOT BUILD_TESTING)
    return()
  endif()
  cmake_parse_arguments(ARG "SPARE" "" "LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS tests/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(${name}_tests ${sources})
  target_link_libraries(${name}_tests PRIVATE ${name} ${ARG_LINKS} GTest::gtest_main GTest::gmock)
  if(NOT ARG_SPARE)
    target_precompile_headers(${name}_tests REUSE_FROM precompiled)
  endif()
  add_test(NAME ${name} COMMAND ${name}_tests)
endfunction()
