find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(nlohmann_json REQUIRED)

# The library headers that nearly every file includes, compiled once. That halves the build time.
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/precompiled.cpp CONTENT "")
set(common_headers <algorithm> <chrono> <condition_variable> <filesystem> <functional> <map> <mutex>
    <optional> <shared_mutex> <string> <thread> <variant> <vector> <fmt/format.h> <nlohmann/json.hpp>)
add_library(qv_precompiled OBJECT ${PROJECT_BINARY_DIR}/precompiled.cpp)
target_link_libraries(qv_precompiled PRIVATE fmt::fmt-header-only nlohmann_json::nlohmann_json)
target_precompile_headers(qv_precompiled PRIVATE ${common_headers})

function(qv_link target scope modules libraries)
  list(TRANSFORM modules PREPEND qv_)
  target_link_libraries(${target} ${scope} ${modules} ${libraries})
endfunction()

# Replaces the sources in the list variable, except those after it, by one file that includes them.
# Templates are then instantiated once per target, which makes a full build several times faster.
# File-local names must therefore be unique within a target. CMake's own unity build is not used:
# its absolute paths would keep ccache from sharing results between checkouts.
function(qv_unity variable name)
  if(NOT QV_UNITY_BUILD)
    return()
  endif()
  set(unity ${CMAKE_CURRENT_BINARY_DIR}/${name}_unity.cpp)
  set(kept ${unity})
  set(content "")
  foreach(source ${${variable}})
    get_filename_component(source ${source} ABSOLUTE)
    file(RELATIVE_PATH relative ${CMAKE_CURRENT_SOURCE_DIR} ${source})
    if(relative IN_LIST ARGN)
      list(APPEND kept ${source})
    else()
      file(RELATIVE_PATH relative ${PROJECT_SOURCE_DIR} ${source})
      string(REGEX REPLACE "^[^/]+/(.*)" "\\1" relative ${relative})  # below src or tests
      string(APPEND content "#include <${relative}>\n")
    endif()
  endforeach()
  file(CONFIGURE OUTPUT ${unity} CONTENT "${content}")
  set_source_files_properties(${unity} PROPERTIES COMPILE_OPTIONS -Wno-subobject-linkage)
  set(${variable} ${kept} PARENT_SCOPE)
endfunction()

# qv_module(NAME USES ... LIBRARIES ... [SOURCES ...]): the static library qv_NAME, built from all
# sources below this directory unless SOURCES lists them. USES names modules, LIBRARIES the rest.
# The files after SEPARATE stay out of the unity build.
function(qv_module name)
  cmake_parse_arguments(ARG "" "" "USES;LIBRARIES;SOURCES;SEPARATE" ${ARGN})
  if(NOT ARG_SOURCES)
    file(GLOB_RECURSE ARG_SOURCES CONFIGURE_DEPENDS *.cpp)
  endif()
  qv_unity(ARG_SOURCES ${name} ${ARG_SEPARATE})
  add_library(qv_${name} STATIC ${ARG_SOURCES})
  target_include_directories(qv_${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_precompile_headers(qv_${name} REUSE_FROM qv_precompiled)
  qv_link(qv_${name} PUBLIC "${ARG_USES}" "${ARG_LIBRARIES}")
  set_property(GLOBAL APPEND PROPERTY QV_MODULES qv_${name})
endfunction()

# qv_test(NAME USES ...): all sources below this directory as the program test_NAME, which ctest
# runs as NAME. LABELS threads selects it for the thread sanitizer. EXECUTABLE builds the quorvane
# executable first, for tests that run it (see support/paths.h). SHARDS N splits a slow
# program into N ctest tests that run in parallel.
function(qv_test name)
  cmake_parse_arguments(ARG "EXECUTABLE" "SHARDS" "USES;LIBRARIES;LABELS;SEPARATE" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  qv_unity(sources test_${name} ${ARG_SEPARATE})
  add_executable(test_${name} ${sources})
  qv_link(test_${name} PRIVATE "${ARG_USES};test_build_id"
          "${ARG_LIBRARIES};GTest::gmock;GTest::gtest_main")
  target_precompile_headers(test_${name} REUSE_FROM qv_test_precompiled)
  if(ARG_EXECUTABLE)
    add_dependencies(test_${name} quorvane)
  endif()
  if(NOT ARG_SHARDS)
    set(ARG_SHARDS 1)
  endif()
  foreach(shard RANGE 1 ${ARG_SHARDS})
    set(test ${name})
    if(ARG_SHARDS GREATER 1)
      set(test ${name}_${shard})
    endif()
    math(EXPR index "${shard} - 1")
    add_test(NAME ${test} COMMAND test_${name})
    set_tests_properties(${test} PROPERTIES LABELS "${ARG_LABELS}" TIMEOUT 1800
      ENVIRONMENT "GTEST_TOTAL_SHARDS=${ARG_SHARDS};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

# qv_bench(NAME USES ...): bench/NAME.cpp as a benchmark that `./dev bench` runs.
function(qv_bench name)
  cmake_parse_arguments(ARG "" "" "USES;LIBRARIES" ${ARGN})
  add_executable(bench_${name} ${name}.cpp)
  qv_link(bench_${name} PRIVATE "${ARG_USES};test_build_id" "${ARG_LIBRARIES};benchmark::benchmark")
  set_target_properties(bench_${name} PROPERTIES
    RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bench OUTPUT_NAME ${name})
endfunction()
