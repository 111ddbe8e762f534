# One folder is one target. Each folder's CMakeLists.txt names what it links, and that is the whole
# map of who may use whom.

add_library(TervoxOptions INTERFACE)
target_include_directories(TervoxOptions INTERFACE ${PROJECT_SOURCE_DIR})
target_compile_definitions(TervoxOptions INTERFACE _FILE_OFFSET_BITS=64)
target_compile_options(TervoxOptions INTERFACE -Wall -Wextra)
target_link_libraries(TervoxOptions INTERFACE Threads::Threads)

set(TERVOX_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")
if(TERVOX_SANITIZE)
  target_compile_options(TervoxOptions INTERFACE
    -fsanitize=${TERVOX_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(TervoxOptions INTERFACE -fsanitize=${TERVOX_SANITIZE})
endif()

# tervox_room(NAME LINKS target...): the sources of this folder as one static library.
function(tervox_room name)
  cmake_parse_arguments(ROOM "" "" "LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC TervoxOptions ${ROOM_LINKS})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE TervoxOptions ${ROOM_LINKS})
  endif()
endfunction()

# tervox_test(NAME LINKS target...): the sources of this folder as one GoogleTest program.
function(tervox_test name)
  cmake_parse_arguments(TEST "" "" "LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(sources)
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE ${TEST_LINKS} GTest::gtest TervoxTestMain)
    add_test(NAME ${name} COMMAND ${name} --gtest_brief=1)
    set_tests_properties(${name} PROPERTIES TIMEOUT 300)
  endif()
endfunction()
