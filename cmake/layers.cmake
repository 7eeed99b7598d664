# The libraries and the arrows between them. A library sees the headers of those it names and of those
# below them, and no others: each one's include path is a folder that holds a single link to its sources.
set(TERVAK_LAYERS runtime common recordstore oratypes crypto transport typemap provider oranet oracle
                  components universal tool)
if(PROJECT_IS_TOP_LEVEL)
  set_property(GLOBAL PROPERTY GLOBAL_DEPENDS_NO_CYCLES ON)
endif()

# The target is tervak_<name>, other projects say tervak::<name>.
function(tervak_library name)
  cmake_parse_arguments(ARG "" "" "DEPENDS;EXCEPT" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  foreach(file ${ARG_EXCEPT})
    list(REMOVE_ITEM sources ${CMAKE_CURRENT_SOURCE_DIR}/${file})
  endforeach()
  set(include_dir ${PROJECT_BINARY_DIR}/include/${name})
  file(MAKE_DIRECTORY ${include_dir}/tervak)
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${include_dir}/tervak/${name} SYMBOLIC)
  set(target tervak_${name})
  add_library(${target} STATIC ${sources})
  add_library(tervak::${name} ALIAS ${target})
  if(PROJECT_IS_TOP_LEVEL)
    target_include_directories(${target} PUBLIC ${include_dir})
  else()
    target_include_directories(${target} SYSTEM PUBLIC ${include_dir})  # their warnings are not for its users
    set_target_properties(${target} PROPERTIES POSITION_INDEPENDENT_CODE ON)  # for its users' shared libraries
    target_link_options(${target} INTERFACE -Wl,-z,nodelete)  # which stay: threads of its pools run to the end
  endif()
  target_compile_features(${target} PUBLIC cxx_std_20)
  list(TRANSFORM ARG_DEPENDS PREPEND tervak::)
  target_link_libraries(${target} PUBLIC ${ARG_DEPENDS})
endfunction()

# One test program a folder: tests/<name>/*.cpp.
function(tervak_test name)
  cmake_parse_arguments(ARG "" "" "DEPENDS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${name}/*.cpp)
  add_executable(test_${name} ${sources})
  target_include_directories(test_${name} PRIVATE ${CMAKE_CURRENT_SOURCE_DIR})
  target_compile_options(test_${name} PRIVATE -O0)  # their own code runs once; this compiles a third faster
  target_link_libraries(test_${name} PRIVATE ${ARG_DEPENDS} GTest::gmock GTest::gtest_main)
  add_test(NAME ${name} COMMAND test_${name} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  set_tests_properties(${name} PROPERTIES TIMEOUT 600)
endfunction()
