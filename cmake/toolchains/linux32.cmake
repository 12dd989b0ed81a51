# What both 32-bit targets share: the distribution's cross compiler, and an emulator where this machine's
# kernel does not run the target's programs itself.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_C_COMPILER ${TRIPLE}-gcc)
set(CMAKE_CXX_COMPILER ${TRIPLE}-g++)
set(CMAKE_FIND_ROOT_PATH /usr/${TRIPLE})
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_PACKAGE ONLY)

# Loader and libraries stand in the binary: no other 32-bit libc of the machine gets mixed in.
set(CMAKE_EXE_LINKER_FLAGS_INIT
    "-Wl,--dynamic-linker=/usr/${TRIPLE}/lib/${LOADER} -Wl,-rpath,/usr/${TRIPLE}/lib -Wl,--disable-new-dtags")

execute_process(COMMAND /usr/${TRIPLE}/lib/${LOADER} --version RESULT_VARIABLE refused OUTPUT_QUIET ERROR_QUIET)
if(refused)
    set(CMAKE_CROSSCOMPILING_EMULATOR ${EMULATOR})
endif()
