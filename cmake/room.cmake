find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)

# qv_room(NAME USES ... LIBRARIES ...): the sources of this folder as the library qv_NAME, which
# may call the rooms after USES and the outside libraries after LIBRARIES, and nothing else.
function(qv_room name)
  cmake_parse_arguments(ROOM "" "" "USES;LIBRARIES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  set(kind PUBLIC)
  if(sources)
    add_library(qv_${name} STATIC ${sources})
  else()  # headers only
    set(kind INTERFACE)
    add_library(qv_${name} INTERFACE)
  endif()
  target_include_directories(qv_${name} ${kind} ${PROJECT_SOURCE_DIR}/src)
  foreach(room ${ROOM_USES})
    target_link_libraries(qv_${name} ${kind} qv_${room})
  endforeach()
  target_link_libraries(qv_${name} ${kind} ${ROOM_LIBRARIES})
  if(sources)
    set_property(GLOBAL APPEND PROPERTY QV_ROOMS qv_${name})
  endif()
endfunction()

# qv_test(NAME USES ...): the sources of this folder as one test program, run by ctest as NAME.
# LABELS threads marks a program that the thread sanitizer runs too.
function(qv_test name)
  cmake_parse_arguments(TEST "" "" "USES;LIBRARIES;LABELS" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  add_executable(test_${name} ${sources} ${PROJECT_SOURCE_DIR}/tests/build_id.cpp)
  foreach(room ${TEST_USES})
    target_link_libraries(test_${name} PRIVATE qv_${room})
  endforeach()
  target_link_libraries(test_${name} PRIVATE ${TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
  add_test(NAME ${name} COMMAND test_${name})
  set_tests_properties(${name} PROPERTIES LABELS "${TEST_LABELS}" TIMEOUT 600)
endfunction()

# qv_bench(NAME USES ...): bench/NAME.cpp as a benchmark that `./dev bench` runs.
function(qv_bench name)
  cmake_parse_arguments(BENCH "" "" "USES;LIBRARIES" ${ARGN})
  add_executable(bench_${name} ${name}.cpp ${PROJECT_SOURCE_DIR}/tests/build_id.cpp)
  foreach(room ${BENCH_USES})
    target_link_libraries(bench_${name} PRIVATE qv_${room})
  endforeach()
  target_link_libraries(bench_${name} PRIVATE ${BENCH_LIBRARIES} benchmark::benchmark)
  set_target_properties(bench_${name} PROPERTIES
    RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bench OUTPUT_NAME ${name})
endfunction()
