# LLVM's Support library for the target, taken from the distribution's package for that architecture into the
# build tree: no root rights and no foreign architecture on the system are needed.
set(LLVM_SUPPORT_DIR ${CMAKE_SOURCE_DIR}/build/llvm/${DEBIAN_ARCHITECTURE})
if(NOT EXISTS ${LLVM_SUPPORT_DIR}/complete)
    message(STATUS "Fetching LLVM Support for ${DEBIAN_ARCHITECTURE}")
    execute_process(COMMAND ${CMAKE_SOURCE_DIR}/cmake/fetch_llvm_support ${DEBIAN_ARCHITECTURE} ${LLVM_SUPPORT_DIR}
                    RESULT_VARIABLE failed)
    if(failed)
        message(FATAL_ERROR "LLVM Support for ${DEBIAN_ARCHITECTURE} could not be fetched: is the package server reachable?")
    endif()
endif()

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

# Header only, taken as they are: the system's own include folder would bring the wrong C library along.
add_library(rapidjson INTERFACE)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/include)
file(CREATE_LINK /usr/include/rapidjson ${CMAKE_BINARY_DIR}/include/rapidjson SYMBOLIC)
target_include_directories(rapidjson SYSTEM INTERFACE ${CMAKE_BINARY_DIR}/include)
