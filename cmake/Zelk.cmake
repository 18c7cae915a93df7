# Settings that every room shares, and the two functions that rooms and their tests are declared with.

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

# Results must not depend on which build rounds: no fused multiply-add behind our back.
add_compile_options(-Wall -Wextra -Werror -ffp-contract=off -fvisibility=hidden)

set(SANITIZE "" CACHE STRING "Sanitizers to build with: address,undefined or thread")
if(SANITIZE)
    add_compile_options(-fsanitize=${SANITIZE} -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${SANITIZE})
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

find_package(Qt5 5.15 REQUIRED COMPONENTS Core Gui Widgets Xml)
find_package(Boost REQUIRED)
find_package(Threads REQUIRED)

# zelk_library(NAME [QT] [SOURCES extra...] [DEPENDS targets...])
# One room: every source file of the calling folder. QT turns on moc, uic and rcc.
function(zelk_library name)
    cmake_parse_arguments(ARG "QT" "" "SOURCES;DEPENDS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h *.ui *.qrc)
    add_library(${name} STATIC ${sources} ${ARG_SOURCES})
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${ARG_DEPENDS} Threads::Threads)
    if(ARG_QT)
        set_target_properties(${name} PROPERTIES AUTOMOC ON AUTOUIC ON AUTORCC ON)
    endif()
endfunction()

# zelk_tests(NAME [DEPENDS targets...])
# One test program from every source file of the calling folder.
function(zelk_tests name)
    cmake_parse_arguments(ARG "QT" "" "SOURCES;DEPENDS;LABELS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    add_executable(${name} ${sources} ${ARG_SOURCES})
    target_link_libraries(${name} PRIVATE ${ARG_DEPENDS} test_support GTest::gtest)
    if(ARG_QT)
        set_target_properties(${name} PROPERTIES AUTOMOC ON)
    endif()
    gtest_discover_tests(${name} DISCOVERY_TIMEOUT 60)
endfunction()
