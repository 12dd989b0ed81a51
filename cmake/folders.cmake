# Every folder of the product is one object library, linked into its module and into its unit tests: a module
# exports only its entries, so a test reaches nothing else through the shared object.

# folder_objects(<name> [<library>...])
# All sources below the current folder, which is also their include root; the libraries are what they may include.
function(folder_objects name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    add_library(${name} OBJECT ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${ARGN})
endfunction()

# loadable_module(<file name> <object library>...)
# A deliverable. It is linked without the platform: its functions are found when it is loaded, as on the controller.
# -Bsymbolic keeps a module's calls inside it when a test program contains the same objects.
# `<file name>.exports` beside the CMakeLists.txt names what it exports, if that is more than the loader's entries.
function(loadable_module name)
    add_library(${name} MODULE)
    target_link_libraries(${name} PRIVATE ${ARGN})
    set(exports ${CMAKE_CURRENT_SOURCE_DIR}/${name}.exports)
    if(NOT EXISTS ${exports})
        set(exports ${CMAKE_SOURCE_DIR}/cmake/module.exports)
    endif()
    target_link_options(${name} PRIVATE -Wl,-Bsymbolic -Wl,--gc-sections -Wl,--version-script=${exports})
    set_target_properties(${name} PROPERTIES PREFIX "" LINKER_LANGUAGE CXX LINK_DEPENDS ${exports})
    set_property(GLOBAL APPEND PROPERTY LOADABLE_MODULES ${name})
endfunction()

# motion_module(<file name> <object library>...)
# A deliverable of the motion side. A controller need not have a C++ library: the module brings all that it needs of one.
function(motion_module name)
    loadable_module(${name} ${ARGN})
    target_link_options(${name} PRIVATE -static-libstdc++ -static-libgcc)
endfunction()

# optimised_as_a_whole(<file name> <object library>)
# Lets the compiler optimise across the files of a module, whose cycle goes through dozens of small functions. Only for code
# that shares nothing with other tasks, or marks what it shares: without the calls between files, reads of it may be joined.
# The objects also hold ordinary code, from which the unit tests are linked.
function(optimised_as_a_whole name objects)
    if(NOT SANITIZE AND NOT FOR_DEBUGGER)
        target_compile_options(${objects} PRIVATE -flto -ffat-lto-objects)
        target_link_options(${name} PRIVATE -O2 -flto=auto)
    endif()
endfunction()

# What all code of a component module is compiled with: static objects are destroyed by the module's own exit handlers,
# and the linker drops what nobody uses.
set(COMPONENT_OPTIONS -fno-use-cxa-atexit -ffunction-sections -fdata-sections)

# component_module(<file name> <object library>...)
# A deliverable of the component side. It carries a C++ library of its own and takes all its memory from the controller.
# Only the unwinder is shared, because the data server catches what other modules throw.
function(component_module name)
    loadable_module(${name} ${ARGN} component_runtime llvm_support)
    target_link_options(${name} PRIVATE
        -static-libstdc++ -Wl,--wrap=tlsf_malloc,--wrap=tlsf_calloc,--wrap=tlsf_realloc,--wrap=tlsf_free)
endfunction()
