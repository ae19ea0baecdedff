# folder(<path> <target>...)
# Makes a static library of all sources below <path> that may use the listed targets and what those use, and adds it
# to `all_folders`. src/algo/core becomes `algo_core`, platform/mosk becomes `platform_mosk`.
function(folder path)
  string(REGEX REPLACE "^src/" "" short_path ${path})
  string(REPLACE "/" "_" target ${short_path})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${path}/*.cpp)
  add_library(${target} STATIC ${sources})
  target_link_libraries(${target} PUBLIC ${ARGN})
  set_target_properties(${target} PROPERTIES short_path ${short_path})
  if(path MATCHES "^platform/")
    target_include_directories(${target} PRIVATE platform)
  endif()
  set(all_folders ${all_folders} ${target} PARENT_SCOPE)
endfunction()

# loaded_library(<path> <file name> <target>...)
# Makes a library of all sources below <path> that the product opens at run time, by its file name. It lies beside
# libzod.so, is built with whatever uses the loader, and keeps the listed targets that it links to itself.
# platform/neml becomes `platform_neml`; tests and benchmarks reach its insides by linking `platform_neml_objects`.
function(loaded_library path file_name)
  string(REPLACE "/" "_" target ${path})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${path}/*.cpp)
  add_library(${target}_objects OBJECT ${sources})
  target_include_directories(${target}_objects PRIVATE platform)
  target_link_libraries(${target}_objects PUBLIC ${ARGN})
  add_library(${target} MODULE)
  target_link_libraries(${target} PRIVATE ${target}_objects)
  target_link_options(${target} PRIVATE LINKER:--no-undefined LINKER:--exclude-libs,ALL LINKER:-Bsymbolic)
  set_target_properties(${target} PROPERTIES PREFIX "" SUFFIX "" OUTPUT_NAME ${file_name})
  add_dependencies(platform_loader ${target})
  install(TARGETS ${target} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
endfunction()
