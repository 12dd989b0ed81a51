# The libraries of others. Those that are compiled come from the distribution's packages for the target's architecture
# and are unpacked into the build tree: no root rights and no foreign architecture on the system are needed.

# fetch_package(<folder> <package> <pattern of files>...)
function(fetch_package folder package)
    if(EXISTS ${folder}/complete)
        return()
    endif()
    message(STATUS "Fetching ${package} for ${DEBIAN_ARCHITECTURE}")
    execute_process(COMMAND ${CMAKE_SOURCE_DIR}/cmake/fetch_package ${DEBIAN_ARCHITECTURE} ${folder} ${package} ${ARGN}
                    RESULT_VARIABLE failed)
    if(failed)
        message(FATAL_ERROR "${package} for ${DEBIAN_ARCHITECTURE} could not be fetched: is the package server reachable?")
    endif()
endfunction()

set(LLVM_SUPPORT_DIR ${CMAKE_SOURCE_DIR}/build/llvm/${DEBIAN_ARCHITECTURE})
fetch_package(${LLVM_SUPPORT_DIR} llvm-14-dev "./usr/include/llvm-14/*" "./usr/include/llvm-c-14/*"
              ./usr/lib/llvm-14/lib/libLLVMSupport.a ./usr/lib/llvm-14/lib/libLLVMDemangle.a)

# The headers alone serve declarations; whoever calls the library links it once.
add_library(llvm_support_headers INTERFACE)
target_include_directories(llvm_support_headers SYSTEM INTERFACE ${LLVM_SUPPORT_DIR}/usr/include/llvm-14
                                                                 ${LLVM_SUPPORT_DIR}/usr/include/llvm-c-14)
add_library(llvm_support INTERFACE)
target_link_libraries(llvm_support INTERFACE llvm_support_headers
                                             ${LLVM_SUPPORT_DIR}/usr/lib/llvm-14/lib/libLLVMSupport.a
                                             ${LLVM_SUPPORT_DIR}/usr/lib/llvm-14/lib/libLLVMDemangle.a)
# What the few functions in use don't need refers to further libraries: the linker leaves it out.
target_link_options(llvm_support INTERFACE -Wl,--gc-sections)

# Reads XML, in the stand-in only.
set(EXPAT_DIR ${CMAKE_SOURCE_DIR}/build/expat/${DEBIAN_ARCHITECTURE})
fetch_package(${EXPAT_DIR} libexpat1-dev "./usr/include/expat*.h" "./usr/lib/*/libexpat.a")
file(GLOB expat_archive ${EXPAT_DIR}/usr/lib/*/libexpat.a)
add_library(expat INTERFACE)
target_include_directories(expat SYSTEM INTERFACE ${EXPAT_DIR}/usr/include)
target_link_libraries(expat INTERFACE ${expat_archive})

# Header only, taken as they are: the system's own include folder would bring the wrong C library along.
add_library(rapidjson INTERFACE)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/include)
file(CREATE_LINK /usr/include/rapidjson ${CMAKE_BINARY_DIR}/include/rapidjson SYMBOLIC)
target_include_directories(rapidjson SYSTEM INTERFACE ${CMAKE_BINARY_DIR}/include)
