set(TRIPLE i686-linux-gnu)
set(LOADER ld-linux.so.2)
# As much address space as a 32-bit kernel gives: the address checks know no memory beyond it.
set(EMULATOR qemu-i386 -R 0xc0000000)
set(DEBIAN_ARCHITECTURE i386)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_CXX_FLAGS_INIT "-march=i686 -msse2 -mfpmath=sse")
include(${CMAKE_CURRENT_LIST_DIR}/linux32.cmake)
