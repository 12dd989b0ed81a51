# Every folder of the product is one object library, linked into its module and into its unit tests: a module
# exports only its entries, so a test reaches nothing else through the shared object.

# folder_objects(<name> [<library>...])
# All sources below the current folder, which is also their include root; the libraries are what they may include.
function(folder_objects name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    if(NOT sources)
        file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/empty.cpp "")
        set(sources ${CMAKE_CURRENT_BINARY_DIR}/empty.cpp)
    endif()
    add_library(${name} OBJECT ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${ARGN})
endfunction()

# loadable_module(<file name> <object library>...)
# A deliverable. It is linked without the platform: its functions are found when it is loaded, as on the controller.
# -Bsymbolic keeps a module's calls inside it when a test program contains the same objects.
function(loadable_module name)
    add_library(${name} MODULE)
    target_link_libraries(${name} PRIVATE ${ARGN})
    target_link_options(${name} PRIVATE -Wl,-Bsymbolic)
    set_target_properties(${name} PROPERTIES PREFIX "" LINKER_LANGUAGE CXX)
    set_property(GLOBAL APPEND PROPERTY LOADABLE_MODULES ${name})
endfunction()
