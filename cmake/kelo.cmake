# How this project builds: the flags that every source shares, and one function for each kind of target.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release)
endif()
# Nobody reads errno after a formula, nor the processor's floating-point exceptions.
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -fno-math-errno -fno-trapping-math")
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()

# Every deliverable keeps its own globals: nothing is exported but what its export list names,
# and the loader merges no symbols between libraries.
add_compile_options(-Wall -Wextra -Wno-unused-parameter -Wno-attributes -Wno-psabi)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    add_compile_options(-Wno-restrict -Wno-stringop-overflow) # wrong about inlined strings at this level
endif()
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fvisibility=hidden>
                    $<$<COMPILE_LANGUAGE:CXX>:-fvisibility-inlines-hidden>)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fno-gnu-unique>)
endif()
# A fused multiply-add rounds differently: the same scene must give the same image on every machine.
add_compile_options(-ffp-contract=off)

# Some two hundred libraries and programs are linked: quickly, and not again when only the core's code has changed.
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

set(KELO_SANITIZE "" CACHE STRING "sanitizers to build with, such as address,undefined or thread")
if(KELO_SANITIZE)
    add_compile_options(-fsanitize=${KELO_SANITIZE} -fno-omit-frame-pointer -g1 -O1)
    add_link_options(-fsanitize=${KELO_SANITIZE})
    if(KELO_SANITIZE MATCHES undefined)
        add_compile_options(-fno-sanitize=vptr -fno-sanitize-recover=undefined)
    endif()
endif()

set(KELO_STAGE ${CMAKE_BINARY_DIR}/stage)
include_directories(${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
# The system's, whatever stands earlier on PATH.
set(Python3_EXECUTABLE /usr/bin/python3)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)

# An argument without an extension is a folder: all .cpp files that stand in it now or later are taken.
function(kelo_sources out)
    set(sources)
    foreach(item ${ARGN})
        if(NOT item MATCHES "\\.[a-z]+$")
            file(GLOB found CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${item}/*.cpp)
            list(APPEND sources ${found})
        else()
            list(APPEND sources ${item})
        endif()
    endforeach()
    set(${out} ${sources} PARENT_SCOPE)
endfunction()

# kelo_shared_code(name SOURCES... [LIBS...])   code that several deliverables build in
function(kelo_shared_code name)
    cmake_parse_arguments(A "" "" "LIBS" ${ARGN})
    kelo_sources(sources ${A_UNPARSED_ARGUMENTS})
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${A_LIBS})
endfunction()

# kelo_module(name FOLDER EXPORTS SOURCES... [LIBS...])   a library that is loaded at run time;
# EXPORTS is a file beside this one, cmake/EXPORTS.exports; FOLDER is a folder below the stage, which
# `ninja stage` builds whole
function(kelo_module name folder exports)
    cmake_parse_arguments(A "" "" "LIBS" ${ARGN})
    kelo_sources(sources ${A_UNPARSED_ARGUMENTS})
    set(list ${CMAKE_SOURCE_DIR}/cmake/${exports}.exports)
    add_library(${name} MODULE ${sources})
    set_target_properties(${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${KELO_STAGE}/${folder}
                          LINK_DEPENDS ${list} BUILD_RPATH "\$ORIGIN/../lib" INSTALL_RPATH "\$ORIGIN/../lib")
    target_link_libraries(${name} PRIVATE ${A_LIBS})
    target_link_options(${name} PRIVATE -Wl,--version-script=${list})
    if(NOT folder MATCHES "^\\.\\.")
        if(NOT TARGET stage)
            add_custom_target(stage)
        endif()
        add_dependencies(stage ${name})
    endif()
    if(NOT KELO_SANITIZE) # whose own functions come with the program
        target_link_options(${name} PRIVATE -Wl,--no-undefined)
    endif()
endfunction()

# kelo_plugin(kelo_TexChecker tex_checker [EXPORTS list] [LIBS...])   a plug-in library from its folder
function(kelo_plugin name)
    cmake_parse_arguments(A "" "EXPORTS" "LIBS" ${ARGN})
    if(NOT A_EXPORTS)
        set(A_EXPORTS plugin)
    endif()
    kelo_module(${name} keloplugins ${A_EXPORTS} ${A_UNPARSED_ARGUMENTS} LIBS ${A_LIBS})
    target_link_libraries(${name} PRIVATE plugincommon kelo)
    set_property(GLOBAL APPEND PROPERTY KELO_PLUGINS ${name})
endfunction()

# kelo_ruby_extension(Tessaly . SOURCES... [LIBS...])   what Ruby's `require` loads; it exports Init_Tessaly
function(kelo_ruby_extension name folder)
    kelo_module(${name} ${folder} ruby ${ARGN} LIBS rubycall)
    set_target_properties(${name} PROPERTIES BUILD_RPATH "\$ORIGIN/lib" INSTALL_RPATH "\$ORIGIN/lib")
endfunction()

# Compiling the tests takes longer than running them: they are optimised less, and share the headers that never change.
function(kelo_compile_as_test target)
    target_compile_options(${target} PRIVATE -O1 -fPIC -fpch-preprocess)
    set_target_properties(${target} PROPERTIES POSITION_INDEPENDENT_CODE OFF)
    if(CCACHE)
        set_target_properties(${target} PROPERTIES CXX_COMPILER_LAUNCHER "env;CCACHE_SLOPPINESS=pch_defines,time_macros;${CCACHE}")
    endif()
endfunction()
file(CONFIGURE OUTPUT gtest_headers.cpp CONTENT "")
add_library(gtest_headers OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/gtest_headers.cpp)
kelo_compile_as_test(gtest_headers)
target_link_libraries(gtest_headers PRIVATE GTest::gtest GTest::gmock)
target_precompile_headers(gtest_headers PRIVATE <gmock/gmock.h> <gtest/gtest.h> <filesystem> <fstream> <random> <thread>)

# Seconds after which a test counts as hanging: several times what the slowest one takes on a busy machine.
set(KELO_TEST_TIMEOUT 600)
if(KELO_SANITIZE)
    set(KELO_TEST_TIMEOUT 2400)
endif()

# Lets ./test FOLDER find an area by where its first source stands.
function(kelo_label_folder area source)
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/${source})
    set_property(TEST ${area} APPEND PROPERTY LABELS in:${path}/)
endfunction()

# kelo_test(area SOURCES... [LIBS...] [NEEDS targets that the test loads] [THREADS])
# one test program, run as ./test area; it also runs under ./test --asan, and under ./test --tsan
# if its threads meet in shared data
function(kelo_test area)
    cmake_parse_arguments(A "THREADS" "" "LIBS;NEEDS" ${ARGN})
    kelo_sources(sources ${A_UNPARSED_ARGUMENTS})
    add_executable(test_${area} ${sources})
    kelo_compile_as_test(test_${area})
    target_precompile_headers(test_${area} REUSE_FROM gtest_headers)
    target_link_libraries(test_${area} PRIVATE ${A_LIBS} GTest::gtest GTest::gmock GTest::gtest_main Threads::Threads)
    target_compile_definitions(test_${area} PRIVATE KELO_STAGE="${KELO_STAGE}"
                               TEST_DATA="${CMAKE_CURRENT_SOURCE_DIR}/tests/data")
    if(A_NEEDS)
        add_dependencies(test_${area} ${A_NEEDS})
    endif()
    add_test(NAME ${area} COMMAND test_${area})
    set_tests_properties(${area} PROPERTIES TIMEOUT ${KELO_TEST_TIMEOUT})
    kelo_label_folder(${area} ${ARGV1})
    set_property(TEST ${area} APPEND PROPERTY LABELS ASAN)
    if(A_THREADS)
        set_property(TEST ${area} APPEND PROPERTY LABELS THREADS)
    endif()
endfunction()

# kelo_bench(name SOURCES... [LIBS...])   a benchmark, built by `ninja bench`
function(kelo_bench name)
    cmake_parse_arguments(A "" "" "LIBS" ${ARGN})
    kelo_sources(sources ${A_UNPARSED_ARGUMENTS})
    add_executable(bench_${name} EXCLUDE_FROM_ALL ${sources})
    target_link_libraries(bench_${name} PRIVATE ${A_LIBS} benchmark::benchmark benchmark::benchmark_main)
    if(NOT TARGET bench)
        add_custom_target(bench)
    endif()
    add_dependencies(bench bench_${name})
endfunction()

# What the two functions below share: the test that an interpreter runs.
function(kelo_script_test area)
    cmake_parse_arguments(A "ASAN;SPAWNER" "" "COMMAND;NEEDS;ENVIRONMENT" ${ARGN})
    add_custom_target(test_${area} ALL)
    if(A_NEEDS)
        add_dependencies(test_${area} ${A_NEEDS})
    endif()
    add_test(NAME ${area} COMMAND ${A_COMMAND})
    if(A_SPAWNER)
        set_tests_properties(${area} PROPERTIES RESOURCE_LOCK Mordavel) # modellers start no second Mordavel
    endif()
    set(environment ${A_ENVIRONMENT} PYTHONDONTWRITEBYTECODE=1 KELO_STAGE=${KELO_STAGE})
    if(KELO_SANITIZE)
        # The interpreter itself is built without: the sanitizer has to be there before it starts.
        execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=libasan.so OUTPUT_VARIABLE asan
                        OUTPUT_STRIP_TRAILING_WHITESPACE)
        execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=libstdc++.so OUTPUT_VARIABLE stdcxx
                        OUTPUT_STRIP_TRAILING_WHITESPACE)
        # Ruby gives its threads signal stacks of its own, which the sanitizer would try to free.
        list(APPEND environment "LD_PRELOAD=${asan} ${stdcxx}")
        set_tests_properties(${area} PROPERTIES ENVIRONMENT_MODIFICATION
                             ASAN_OPTIONS=path_list_prepend:detect_leaks=0:use_sigaltstack=0)
    endif()
    set_tests_properties(${area} PROPERTIES ENVIRONMENT "${environment}" TIMEOUT ${KELO_TEST_TIMEOUT})
    if(A_ASAN)
        set_property(TEST ${area} APPEND PROPERTY LABELS ASAN)
    endif()
endfunction()

# kelo_python_test(area SCRIPT [NEEDS targets that the test loads] [ASAN])   runs the unittest script
# with the staged modules, as ./test area
function(kelo_python_test area script)
    kelo_script_test(${area} ${ARGN} NEEDS PyKelo ENVIRONMENT PYTHONPATH=${KELO_STAGE}/python
                     COMMAND ${Python3_EXECUTABLE} ${CMAKE_CURRENT_SOURCE_DIR}/${script})
    kelo_label_folder(${area} ${script})
endfunction()

# kelo_ruby_test(area SCRIPT [NEEDS targets that the test loads] [ASAN] [SPAWNER])   runs the minitest script,
# which can require the staged extensions and the modeller's files, as ./test area; SPAWNER: it starts Mordavel
function(kelo_ruby_test area script)
    kelo_script_test(${area} ${ARGN} COMMAND /usr/bin/ruby -w -I ${KELO_STAGE} -I ${CMAKE_SOURCE_DIR}/modeller/ruby
                     ${CMAKE_CURRENT_SOURCE_DIR}/${script})
    kelo_label_folder(${area} ${script})
endfunction()
