# How this tree turns folders into targets. src/CMakeLists.txt is the table that uses it.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_ENABLE_EXPORTS ON)  # stack traces name the functions

option(PLOM_DESKTOP "With the simulated phone, the programs, tests and benchmarks; a real phone's build leaves them out" ON)

set(PLOM_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")
if(PLOM_SANITIZE)
  add_compile_options(-fsanitize=${PLOM_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${PLOM_SANITIZE})
endif()

add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  # GCC 12 reports uninitialised and overflowing reads inside the standard library once it inlines under sanitizers.
  add_compile_options(-Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-stringop-overread -Wno-array-bounds
                      -Wno-restrict -Wno-dangling-pointer)
else()
  add_compile_options(-fexperimental-library)  # libc++ has std::stop_token and std::jthread only there
  add_link_options(-fexperimental-library)
endif()

add_compile_definitions(_REENTRANT)  # as some packages ask: the precompiled prelude must agree

# What one clone or build folder has compiled serves all others: nothing in a compile names them.
# The inode cache spares each compile the reading of the whole prelude.
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
find_program(PLOM_CCACHE ccache)
if(PLOM_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_INODECACHE=1
      ${PLOM_CCACHE})
  add_compile_options(-fpch-preprocess)
endif()

# Links in a fifth of the time.
find_program(PLOM_MOLD mold)
if(PLOM_MOLD AND PLOM_DESKTOP)
  add_link_options(-fuse-ld=mold)
endif()

find_package(PkgConfig REQUIRED)
if(PLOM_DESKTOP)
  find_package(GTest REQUIRED)
endif()
find_package(Threads REQUIRED)

# A package known to pkg-config, as the target PkgConfig::NAME.
function(plom_package NAME MODULE)
  pkg_check_modules(${NAME} REQUIRED IMPORTED_TARGET GLOBAL ${MODULE})
endfunction()

add_library(plom_prelude STATIC ${CMAKE_SOURCE_DIR}/cmake/prelude.cpp)
target_precompile_headers(plom_prelude PRIVATE ${CMAKE_SOURCE_DIR}/cmake/prelude.h)

function(plom_name FOLDER RESULT)
  string(REPLACE "/" "_" name ${FOLDER})
  set(${RESULT} ${name} PARENT_SCOPE)
endfunction()

# Links privately, so that a target sees the headers of just those it names.
function(plom_use TARGET)
  foreach(used ${ARGN})
    plom_name(${used} name)
    if(NOT TARGET ${name})
      message(FATAL_ERROR "${TARGET} uses ${used}, which is not declared above it in src/CMakeLists.txt")
    endif()
    target_link_libraries(${TARGET} PRIVATE ${name})
  endforeach()
endfunction()

# Includes go by bare name, so that two headers of one name would stand in each other's way.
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

# The folders whose headers FILE reads, itself or through others.
function(plom_reads FILE RESULT)
  get_property(known GLOBAL PROPERTY PLOM_READS_${FILE} SET)
  if(NOT known)
    set_property(GLOBAL PROPERTY PLOM_READS_${FILE} "")
    set(folders "")
    file(STRINGS ${FILE} lines REGEX "^#include \"")
    foreach(line ${lines})
      string(REGEX REPLACE ".*[\"/]([^\"/]+)\".*" "\\1" name ${line})
      get_property(header GLOBAL PROPERTY PLOM_HEADER_${name})
      if(header)
        plom_reads(${header} further)
        get_filename_component(folder ${header} DIRECTORY)
        list(APPEND folders ${folder} ${further})
      endif()
    endforeach()
    list(REMOVE_DUPLICATES folders)
    set_property(GLOBAL PROPERTY PLOM_READS_${FILE} "${folders}")
  endif()
  get_property(folders GLOBAL PROPERTY PLOM_READS_${FILE})
  set(${RESULT} ${folders} PARENT_SCOPE)
endfunction()

# Refuses a folder that FOLDER names without need. Those that come with a whole group of PLOM_GROUPS may rest.
function(plom_refuse_needless FOLDER USES FILES)
  foreach(group ${PLOM_GROUPS})
    set(missing ${${group}})
    list(REMOVE_ITEM missing ${USES})
    if(NOT missing)
      list(APPEND resting ${${group}})
    endif()
  endforeach()
  foreach(file ${FILES})
    plom_reads(${file} folders)
    list(APPEND read ${folders})
  endforeach()
  foreach(used ${USES})
    if(NOT used IN_LIST resting AND NOT ${CMAKE_SOURCE_DIR}/src/${used} IN_LIST read
       AND NOT ${CMAKE_SOURCE_DIR}/src/${used}/tests IN_LIST read)
      message(SEND_ERROR "${FOLDER} reads no header of ${used}: strike it from its line in src/CMakeLists.txt")
    endif()
  endforeach()
endfunction()

# The same, once all headers are known.
function(plom_check_needs FOLDER USES FILES)
  cmake_language(EVAL CODE "cmake_language(DEFER CALL plom_refuse_needless [[${FOLDER}]] [[${USES}]] [[${FILES}]])")
endfunction()

# plom_module(FOLDER NAME USES folders… LINKS packages…)
# src/FOLDER as NAME.so beside the programs, for a library that names the folder under OPENS and loads it at run time.
function(plom_module FOLDER NAME)
  cmake_parse_arguments(ARG "" "" "USES;LINKS" ${ARGN})
  plom_name(${FOLDER} name)
  set(directory ${CMAKE_SOURCE_DIR}/src/${FOLDER})
  file(GLOB sources CONFIGURE_DEPENDS ${directory}/*.cpp ${directory}/*.h)
  file(GLOB headers CONFIGURE_DEPENDS ${directory}/*.h)
  plom_claim_headers(${headers})
  add_library(${name} MODULE ${sources})  # without the prelude, which is compiled for programs
  set_target_properties(${name} PROPERTIES PREFIX "" OUTPUT_NAME ${NAME})
  target_include_directories(${name} PUBLIC ${directory})
  target_link_libraries(${name} PRIVATE ${ARG_LINKS})
  plom_use(${name} ${ARG_USES})
endfunction()

# plom_library(FOLDER USES folders… OPENS folders… LINKS packages… TEST_USES folders… TEST_LINKS packages…)
# The library of src/FOLDER, and its tests from src/FOLDER/tests when there are any. Tests may use what stands below.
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
  plom_check_needs(${FOLDER} "${ARG_USES}" "${sources}")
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
    plom_check_needs(${FOLDER}/tests "${ARG_TEST_USES}" "${tests}")
    add_executable(${name}_test ${tests})
    list(TRANSFORM ARG_TEST_USES REPLACE "/" "_")
    target_link_libraries(${name}_test PRIVATE GTest::gmock GTest::gtest_main ${name} ${ARG_TEST_LINKS} ${ARG_TEST_USES}
                          Threads::Threads)
    target_precompile_headers(${name}_test REUSE_FROM plom_prelude)
    plom_use(${name}_test ${ARG_USES})
    add_test(NAME ${FOLDER} COMMAND ${name}_test WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  endif()
endfunction()

# plom_program(NAME FOLDER USES folders… LINKS packages…): the program NAME from the sources of src/FOLDER.
function(plom_program NAME FOLDER)
  cmake_parse_arguments(ARG "" "" "USES;LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${FOLDER}/*.cpp)
  if(NOT sources)
    return()
  endif()
  plom_check_needs(${FOLDER} "${ARG_USES}" "${sources}")
  add_executable(${NAME} ${sources})
  target_link_libraries(${NAME} PRIVATE ${ARG_LINKS} Threads::Threads)
  target_precompile_headers(${NAME} REUSE_FROM plom_prelude)
  plom_use(${NAME} ${ARG_USES})
endfunction()

# plom_benchmark(NAME USES folders…): bench/NAME.cpp as the program bench_NAME.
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
