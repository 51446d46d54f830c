# Functions that create the CMake targets. src/CMakeLists.txt calls them, once for each folder.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_ENABLE_EXPORTS ON)  # stack traces name the functions

option(PLOM_DESKTOP "Build the simulated phone, programs, tests and benchmarks. OFF for a real phone" ON)

set(PLOM_SANITIZE "" CACHE STRING "Sanitizers to build with: the value of -fsanitize")
if(PLOM_SANITIZE)
  add_compile_options(-fsanitize=${PLOM_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${PLOM_SANITIZE})
endif()

add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  # With sanitizers, GCC 12 wrongly reports uninitialised and overflowing reads inside the standard library.
  add_compile_options(-Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-stringop-overread -Wno-array-bounds
                      -Wno-restrict -Wno-dangling-pointer)
else()
  add_compile_options(-fexperimental-library)  # libc++ has std::stop_token and std::jthread only there
  add_link_options(-fexperimental-library)
endif()

add_compile_definitions(_REENTRANT)  # some packages define this, and all files must match the precompiled header

# All clones and build folders share the compiler's cache. So compiled files contain no absolute paths, except for
# Graphics.cpp. The inode cache avoids hashing the precompiled header for each file.
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
find_program(PLOM_CCACHE ccache)
if(PLOM_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_INODECACHE=1
      ${PLOM_CCACHE})
  add_compile_options(-fpch-preprocess)
endif()

# mold links five times faster.
find_program(PLOM_MOLD mold)
if(PLOM_MOLD AND PLOM_DESKTOP)
  add_link_options(-fuse-ld=mold)
endif()

find_package(PkgConfig REQUIRED)
if(PLOM_DESKTOP)
  find_package(GTest REQUIRED)
endif()
find_package(Threads REQUIRED)

# Finds a package by pkg-config and creates the target PkgConfig::NAME.
function(plom_package NAME MODULE)
  pkg_check_modules(${NAME} REQUIRED IMPORTED_TARGET GLOBAL ${MODULE})
endfunction()

add_library(plom_prelude STATIC ${CMAKE_SOURCE_DIR}/cmake/prelude.cpp)
target_precompile_headers(plom_prelude PRIVATE ${CMAKE_SOURCE_DIR}/cmake/prelude.h)

function(plom_name FOLDER RESULT)
  string(REPLACE "/" "_" name ${FOLDER})
  set(${RESULT} ${name} PARENT_SCOPE)
endfunction()

# Lets TARGET use these folders. The links are private, so a target sees only the headers of the folders that it names.
function(plom_use TARGET)
  foreach(used ${ARGN})
    plom_name(${used} name)
    if(NOT TARGET ${name})
      message(FATAL_ERROR "${TARGET} uses ${used}, which is not declared above it in src/CMakeLists.txt")
    endif()
    target_link_libraries(${TARGET} PRIVATE ${name})
  endforeach()
endfunction()

# Fails if two headers have the same name: #include uses names without folders.
function(plom_claim_headers)
  foreach(header ${ARGN})
    get_filename_component(name ${header} NAME)
    get_property(other GLOBAL PROPERTY PLOM_HEADER_${name})
    if(other)
      message(FATAL_ERROR "Two headers have one name; rename one of them:\n  ${other}\n  ${header}")
    endif()
    set_property(GLOBAL PROPERTY PLOM_HEADER_${name} ${header})
  endforeach()
endfunction()

# Sets RESULT to the folders whose headers FILE includes, directly or through other headers.
function(plom_included_folders FILE RESULT)
  get_property(is_cached GLOBAL PROPERTY PLOM_READS_${FILE} SET)
  if(NOT is_cached)
    set_property(GLOBAL PROPERTY PLOM_READS_${FILE} "")
    set(folders "")
    file(STRINGS ${FILE} lines REGEX "^#include \"")
    foreach(line ${lines})
      string(REGEX REPLACE ".*[\"/]([^\"/]+)\".*" "\\1" name ${line})
      get_property(header GLOBAL PROPERTY PLOM_HEADER_${name})
      if(header)
        plom_included_folders(${header} indirect)
        get_filename_component(folder ${header} DIRECTORY)
        list(APPEND folders ${folder} ${indirect})
      endif()
    endforeach()
    list(REMOVE_DUPLICATES folders)
    set_property(GLOBAL PROPERTY PLOM_READS_${FILE} "${folders}")
  endif()
  get_property(folders GLOBAL PROPERTY PLOM_READS_${FILE})
  set(${RESULT} ${folders} PARENT_SCOPE)
endfunction()

# Fails if USES names a folder from which FOLDER includes no header. If USES contains all folders of one of PLOM_GROUPS,
# the folders of this group are allowed.
function(plom_refuse_unused FOLDER USES FILES)
  foreach(group ${PLOM_GROUPS})
    set(missing ${${group}})
    list(REMOVE_ITEM missing ${USES})
    if(NOT missing)
      list(APPEND allowed ${${group}})
    endif()
  endforeach()
  foreach(file ${FILES})
    plom_included_folders(${file} folders)
    list(APPEND included ${folders})
  endforeach()
  foreach(used ${USES})
    if(NOT used IN_LIST allowed AND NOT ${CMAKE_SOURCE_DIR}/src/${used} IN_LIST included
       AND NOT ${CMAKE_SOURCE_DIR}/src/${used}/tests IN_LIST included)
      message(SEND_ERROR "${FOLDER} includes no header of ${used}: remove it from the line of ${FOLDER} in src/CMakeLists.txt")
    endif()
  endforeach()
endfunction()

# Calls plom_refuse_unused after all folders have been declared.
function(plom_check_uses FOLDER USES FILES)
  cmake_language(EVAL CODE "cmake_language(DEFER CALL plom_refuse_unused [[${FOLDER}]] [[${USES}]] [[${FILES}]])")
endfunction()

# plom_module(FOLDER NAME USES folders… LINKS packages…)
# Builds src/FOLDER as NAME.so beside the programs. A library that loads it at run time names the folder under OPENS.
function(plom_module FOLDER NAME)
  cmake_parse_arguments(ARG "" "" "USES;LINKS" ${ARGN})
  plom_name(${FOLDER} name)
  set(directory ${CMAKE_SOURCE_DIR}/src/${FOLDER})
  file(GLOB sources CONFIGURE_DEPENDS ${directory}/*.cpp ${directory}/*.h)
  file(GLOB headers CONFIGURE_DEPENDS ${directory}/*.h)
  plom_claim_headers(${headers})
  add_library(${name} MODULE ${sources})  # without the precompiled header, which is compiled for programs
  set_target_properties(${name} PROPERTIES PREFIX "" OUTPUT_NAME ${NAME})
  target_include_directories(${name} PUBLIC ${directory})
  target_link_libraries(${name} PRIVATE ${ARG_LINKS})
  plom_use(${name} ${ARG_USES})
endfunction()

# plom_library(FOLDER USES folders… OPENS folders… LINKS packages… TEST_USES folders… TEST_LINKS packages…)
# Creates the library of src/FOLDER, and its tests if src/FOLDER/tests exists. Tests may also use folders that are
# declared later.
function(plom_library FOLDER)
  cmake_parse_arguments(ARG "" "" "USES;OPENS;LINKS;TEST_USES;TEST_LINKS" ${ARGN})
  plom_name(${FOLDER} name)
  set(directory ${CMAKE_SOURCE_DIR}/src/${FOLDER})
  file(GLOB sources CONFIGURE_DEPENDS ${directory}/*.cpp ${directory}/*.h)
  file(GLOB headers CONFIGURE_DEPENDS ${directory}/*.h ${directory}/tests/*.h)
  plom_claim_headers(${headers})
  if(NOT sources)
    add_library(${name} INTERFACE)
    return()
  endif()
  plom_check_uses(${FOLDER} "${ARG_USES}" "${sources}")
  add_library(${name} STATIC ${sources})
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
  target_include_directories(${name} PUBLIC ${directory})
  target_link_libraries(${name} PRIVATE ${ARG_LINKS} Threads::Threads)
  target_precompile_headers(${name} REUSE_FROM plom_prelude)
  plom_use(${name} ${ARG_USES})
  foreach(opened ${ARG_OPENS})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src/${opened})
    plom_name(${opened} module)
    add_dependencies(${name} ${module})
  endforeach()

  file(GLOB tests CONFIGURE_DEPENDS ${directory}/tests/*.cpp)
  if(tests AND PLOM_DESKTOP)
    plom_check_uses(${FOLDER}/tests "${ARG_TEST_USES}" "${tests}")
    add_executable(${name}_test ${tests})
    list(TRANSFORM ARG_TEST_USES REPLACE "/" "_")
    target_link_libraries(${name}_test PRIVATE GTest::gmock GTest::gtest_main ${name} ${ARG_TEST_LINKS} ${ARG_TEST_USES}
                          Threads::Threads)
    target_precompile_headers(${name}_test REUSE_FROM plom_prelude)
    plom_use(${name}_test ${ARG_USES})
    add_test(NAME ${FOLDER} COMMAND ${name}_test WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  endif()
endfunction()

# plom_program(NAME FOLDER USES folders… LINKS packages…): builds the program NAME from src/FOLDER.
function(plom_program NAME FOLDER)
  cmake_parse_arguments(ARG "" "" "USES;LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${FOLDER}/*.cpp)
  if(NOT sources)
    return()
  endif()
  plom_check_uses(${FOLDER} "${ARG_USES}" "${sources}")
  add_executable(${NAME} ${sources})
  target_link_libraries(${NAME} PRIVATE ${ARG_LINKS} Threads::Threads)
  target_precompile_headers(${NAME} REUSE_FROM plom_prelude)
  plom_use(${NAME} ${ARG_USES})
endfunction()

# plom_benchmark(NAME USES folders…): builds the program bench_NAME from bench/NAME.cpp.
function(plom_benchmark NAME)
  cmake_parse_arguments(ARG "" "" "USES;LINKS" ${ARGN})
  if(NOT EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${NAME}.cpp)
    return()
  endif()
  add_executable(bench_${NAME} ${NAME}.cpp)
  target_link_libraries(bench_${NAME} PRIVATE benchmark::benchmark_main ${ARG_LINKS} Threads::Threads)
  target_precompile_headers(bench_${NAME} REUSE_FROM plom_prelude)
  plom_use(bench_${NAME} ${ARG_USES})
endfunction()
