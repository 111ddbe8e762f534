# One folder is one target. Its CMakeLists.txt names the targets that it may use.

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
else()
  # Debian's hardening. The sanitizers make stricter checks of their own.
  target_compile_definitions(TervoxOptions INTERFACE _FORTIFY_SOURCE=2 _GLIBCXX_ASSERTIONS)
  target_compile_options(TervoxOptions INTERFACE
    -fPIE -fstack-protector-strong -fstack-clash-protection -Wformat -Werror=format-security)
  target_link_options(TervoxOptions INTERFACE -pie)
endif()
# Binding at start-up also spares each session process its own look-ups of functions.
target_link_options(TervoxOptions INTERFACE -Wl,-z,relro,-z,now)

# tervox_room(NAME [EXCEPT source] LINKS target...): this folder's sources as one static library.
function(tervox_room name)
  cmake_parse_arguments(ROOM "" "EXCEPT" "LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  list(REMOVE_ITEM sources ${CMAKE_CURRENT_SOURCE_DIR}/${ROOM_EXCEPT})
  if(sources)
    add_library(${name} STATIC ${sources})
    # Most of a build is reading the same headers again. With the sanitizers each file is compiled
    # alone, which finds missing includes.
    if(NOT TERVOX_SANITIZE)
      set_target_properties(${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 0)
    endif()
    target_link_libraries(${name} PUBLIC TervoxOptions ${ROOM_LINKS})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE TervoxOptions ${ROOM_LINKS})
  endif()
endfunction()

# tervox_program(NAME MAIN source ROOM room LINKS target...): a program in bin/ of the build folder.
# The other sources of this folder are a room, which tests can link.
function(tervox_program name)
  cmake_parse_arguments(PROGRAM "" "MAIN;ROOM" "LINKS" ${ARGN})
  tervox_room(${PROGRAM_ROOM} EXCEPT ${PROGRAM_MAIN} LINKS ${PROGRAM_LINKS})
  add_executable(${name} ${PROGRAM_MAIN})
  target_link_libraries(${name} PRIVATE ${PROGRAM_ROOM})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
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
