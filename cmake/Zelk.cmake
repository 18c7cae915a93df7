# Settings that every room shares, and the functions that rooms, tests and fuzz targets are declared with.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE RelWithDebInfo)
endif()
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")  # assertions stay on while developing
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -DNDEBUG")

# Results must not depend on who builds for what: no fused multiply-add rounds behind our back, and ARM's char has a
# sign, too.
add_compile_options(-Wall -Wextra -ffp-contract=off -fvisibility=hidden -fsigned-char)

set(SANITIZE "" CACHE STRING "What -fsanitize= gets, for example address,undefined or thread")
if(SANITIZE)
    add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${SANITIZE})
endif()

# Paths are kept relative to the repository, so that all its work trees share what ccache holds.
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}/= -ffile-prefix-map=../../=)
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} ${CCACHE})
endif()

find_package(Qt5 5.15 REQUIRED COMPONENTS Core Gui Widgets Xml)
find_package(Boost CONFIG REQUIRED)
find_package(GTest REQUIRED)
find_package(Threads REQUIRED)
include(GoogleTest)

function(zelk_use_qt name)
    set_target_properties(${name} PROPERTIES AUTOMOC ON AUTORCC ON)
    target_link_libraries(${name} PUBLIC Qt5::Widgets)
endfunction()

# zelk_library(NAME [QT] [SOURCES extra...] [DEPENDS targets...])
# One room: every source file of the calling folder.
function(zelk_library name)
    cmake_parse_arguments(ARG "QT" "" "SOURCES;DEPENDS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h *.qrc)
    add_library(${name} STATIC ${sources} ${ARG_SOURCES})
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${ARG_DEPENDS} Threads::Threads)
    if(ARG_QT)
        zelk_use_qt(${name})
    endif()
    set_property(GLOBAL APPEND PROPERTY ZELK_ROOMS ${name})
endfunction()

# zelk_tests([QT] [SOURCES extra...] [DEPENDS targets...])
# One test program from every source file of the calling folder, named after it: tests/engine/dsp makes
# engine_dsp_tests. Its tests run from the repository's root.
function(zelk_tests)
    cmake_parse_arguments(ARG "QT" "" "SOURCES;DEPENDS" ${ARGN})
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE / _ name ${folder}_tests)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    add_executable(${name} ${sources} ${ARG_SOURCES})
    target_link_libraries(${name} PRIVATE ${ARG_DEPENDS} test_support sanitizer_options)
    if(ARG_QT)
        zelk_use_qt(${name})
    endif()
    set(chosen "*")
    if(SANITIZE STREQUAL thread)
        set(chosen "*Threads*")
    endif()
    gtest_discover_tests(${name} TEST_PREFIX ${folder}/ TEST_FILTER ${chosen} NO_PRETTY_VALUES
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} DISCOVERY_TIMEOUT 60)
endfunction()

# zelk_fuzz(NAME [DEPENDS targets...])
# The fuzz target fuzz/NAME.cpp with its stored inputs in fuzz/NAME/. ./fuzz runs it under libFuzzer;
# everywhere else it is a test that replays the inputs, whole and damaged.
function(zelk_fuzz name)
    cmake_parse_arguments(ARG "" "" "DEPENDS" ${ARGN})
    add_executable(fuzz_${name} fuzz/${name}.cpp)
    target_link_libraries(fuzz_${name} PRIVATE ${ARG_DEPENDS} sanitizer_options)
    if(SANITIZE MATCHES fuzzer)
        target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer)
    else()
        target_link_libraries(fuzz_${name} PRIVATE fuzz_replay)
        if(NOT SANITIZE STREQUAL thread)
            add_test(NAME fuzz/${name} COMMAND fuzz_${name} ${CMAKE_CURRENT_SOURCE_DIR}/fuzz/${name})
        endif()
    endif()
endfunction()
